// The buffers that callers describe for a network's inputs and outputs: rows, planes and images may have
// gaps.
#pragma once

#include "base/numeric.h"
#include "nn/graph/move.h"

namespace tov::nn {

inline constexpr int kMostPlanes = 3;

/// Rows of bytes inside an image.
struct PicturePlane {
    ptrdiff_t offset = 0;
    int height = 0, width = 0;
    ptrdiff_t pitch = 0;
};

/// An image in several planes, luma first.
struct Picture {
    PicturePlane plane[kMostPlanes];
    ptrdiff_t image = 0;  ///< from one to the next
};

struct Alignment {
    ptrdiff_t unit[4];
    explicit Alignment(const int32_t (&align)[4]) {
        for (int i = 0; i < 4; ++i) unit[i] = align[i] > 1 ? align[i] : 1;
    }
    ptrdiff_t up(ptrdiff_t x, int i) const { return roundUp(x, unit[i]); }
};

/// The caller's buffer seen as a tensor of the blob's size.
inline View userTensor(uint64_t data, uint32_t layout, const Alignment& a, const View& blob) {
    const auto [n, c, h, w, d] = blob.size;
    View v = blob;
    v.data = reinterpret_cast<uint8_t*>(data);
    switch (layout) {
        case TOVN_LAYOUT_NCHW:
        case TOVN_LAYOUT_NCDHW: {
            const ptrdiff_t row = a.up(w, 0), plane = a.up(row * h, 1);
            const ptrdiff_t volume = layout == TOVN_LAYOUT_NCHW ? plane : a.up(plane * d, 2);
            v.step = {a.up(volume * c, layout == TOVN_LAYOUT_NCHW ? 2 : 3), volume, row, 1, plane};
            break;
        }
        default: {
            const ptrdiff_t pixel = a.up(c, 0), row = a.up(pixel * w, 1), plane = a.up(row * h, 2);
            v.step = {layout == TOVN_LAYOUT_NHWC ? plane : a.up(plane * d, 3), 1, row, pixel, plane};
        }
    }
    return v;
}

/// The planes of the layouts for 8-bit pictures. Inside the network they have no gaps.
inline Picture userPlanes(uint32_t layout, int h, int w, const Alignment& a) {
    const ptrdiff_t row = a.up(w, 0), first = a.up(row * h, 1), half = a.up(w / 2, 0);
    const int rows = layout == TOVN_LAYOUT_YUV422P ? h : h / 2;
    const PicturePlane luma{0, h, w, row};
    switch (layout) {
        case TOVN_LAYOUT_NV21:
        case TOVN_LAYOUT_NV12:
            return {{luma, {first, h / 2, w, row}}, a.up(2 * first, 2)};
        case TOVN_LAYOUT_YUYV:
            return {{luma}, a.up(first, 2)};
        default: {
            const ptrdiff_t second = first + a.up(half * rows, 1);
            return {{luma, {first, rows, w / 2, half}, {second, rows, w / 2, half}}, a.up(2 * first, 2)};
        }
    }
}

inline View planeView(uint8_t* data, const Picture& image, int i, int batch) {
    const PicturePlane& p = image.plane[i];
    return {data + p.offset, 1, {batch, 1, p.height, p.width, 1}, {image.image, 0, p.pitch, 1, 0}};
}

/// Pairs of bytes as a fifth axis, so that they can be exchanged.
inline View pairs(View v, bool exchanged) {
    v.size[kAxisW] /= 2;
    v.size[kAxisD] = 2;
    v.step[kAxisW] = 2;
    v.step[kAxisD] = exchanged ? -1 : 1;
    if (exchanged) v.data += 1;
    return v;
}

/// Whether only the sizes of an input count: then it was given no memory.
inline bool isWindow(const TovN_Blob_Stru& input) {
    return !input.data && (input.location != 0 || storedBytes(input) < 0);
}

enum class Direction { in, out };

inline NetStatus transfer(const View& user, const View& blob, Direction direction) {
    return direction == Direction::in ? copy(user, blob) : copy(blob, user);
}

}  // namespace tov::nn
