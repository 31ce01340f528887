// Where callers' memory meets the network's: copies from and to the buffer that a caller described, whose
// rows, planes and images may have gaps.
#include "base/numeric.h"
#include "nn/graph/move.h"
#include "nn/portable/operators.h"

namespace tov::nn::portable {
namespace {

constexpr int kMostPlanes = 3;

/// Rows of bytes inside an image.
struct Plane {
    ptrdiff_t offset = 0;
    int height = 0, width = 0;
    ptrdiff_t pitch = 0;
};

/// An image in several planes, luma first.
struct Planes {
    Plane plane[kMostPlanes];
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
View userTensor(uint64_t data, uint32_t layout, const Alignment& a, const View& blob) {
    const auto [n, c, h, w, d] = blob.size;
    View v = blob;
    v.data = reinterpret_cast<uint8_t*>(data);
    switch (layout) {
        case kNCHW:
        case kNCDHW: {
            const ptrdiff_t row = a.up(w, 0), plane = a.up(row * h, 1);
            const ptrdiff_t volume = layout == kNCHW ? plane : a.up(plane * d, 2);
            v.step = {a.up(volume * c, layout == kNCHW ? 2 : 3), volume, row, 1, plane};
            break;
        }
        default: {
            const ptrdiff_t pixel = a.up(c, 0), row = a.up(pixel * w, 1), plane = a.up(row * h, 2);
            v.step = {layout == kNHWC ? plane : a.up(plane * d, 3), 1, row, pixel, plane};
        }
    }
    return v;
}

/// Planes of the layouts for 8-bit pictures. Inside the network they have no gaps.
Planes userPlanes(uint32_t layout, int h, int w, const Alignment& a) {
    const ptrdiff_t row = a.up(w, 0), first = a.up(row * h, 1), half = a.up(w / 2, 0);
    const int rows = layout == kYUV422P ? h : h / 2;
    const Plane luma{0, h, w, row};
    switch (layout) {
        case kNV21:
        case kNV12:
            return {{luma, {first, h / 2, w, row}}, a.up(2 * first, 2)};
        case kOnePlane:
            return {{luma}, a.up(first, 2)};
        default: {
            const ptrdiff_t second = first + a.up(half * rows, 1);
            return {{luma, {first, rows, w / 2, half}, {second, rows, w / 2, half}}, a.up(2 * first, 2)};
        }
    }
}

Planes blobPlanes(uint32_t layout, int h, int w) {
    Planes p = userPlanes(layout, h, w, Alignment({1, 1, 1, 1}));
    // Where sides are odd this isn't the end of the first chroma plane.
    const ptrdiff_t luma = static_cast<ptrdiff_t>(h) * w;
    if (p.plane[2].height > 0) p.plane[2].offset = luma + luma / (layout == kYUV422P ? 2 : 4);
    return p;
}

View planeView(uint8_t* data, const Planes& image, int i, int batch) {
    const Plane& p = image.plane[i];
    return {data + p.offset, 1, {batch, 1, p.height, p.width, 1}, {image.image, 0, p.pitch, 1, 0}};
}

/// Pairs of bytes as a fifth axis, so that they can be exchanged.
View pairs(View v, bool exchanged) {
    v.size[kAxisW] /= 2;
    v.size[kAxisD] = 2;
    v.step[kAxisW] = 2;
    v.step[kAxisD] = exchanged ? -1 : 1;
    if (exchanged) v.data += 1;
    return v;
}

enum class Direction { in, out };

NetStatus transfer(const View& user, const View& blob, Direction direction) {
    return direction == Direction::in ? copy(user, blob) : copy(blob, user);
}

NetStatus transferPlanes(uint64_t data, uint32_t layout, const Alignment& align, const TovN_Blob_Stru& blob,
                         Direction direction) {
    const int n = blob.dims[0], h = blob.dims[2], w = blob.dims[3];
    if (blob.dims[1] != (layout == kOnePlane ? 1 : 2)) return NetStatus::invalid;
    const bool semiPlanar = layout == kNV21 || layout == kNV12;
    if (semiPlanar && blob.layout != kNV21 && blob.layout != kNV12) return NetStatus::unsupported;

    const Planes user = userPlanes(layout, h, w, align), inside = blobPlanes(layout, h, w);
    auto* const userData = reinterpret_cast<uint8_t*>(data);
    auto* const blobData = reinterpret_cast<uint8_t*>(blob.data);
    for (int i = 0; i < kMostPlanes && user.plane[i].width > 0; ++i) {
        View from = planeView(userData, user, i, n), to = planeView(blobData, inside, i, n);
        if (i > 0 && semiPlanar && blob.layout != layout) {
            from = pairs(from, true);
            to = pairs(to, false);
        }
        NN_TRY(transfer(from, to, direction));
    }
    return NetStatus::ok;
}

/// Which layouts a caller may use for which type, and what the network's tensor must be stored as.
NetStatus transferAll(uint64_t data, uint32_t type, uint32_t layout, const int32_t (&align)[4],
                      const TovN_Blob_Stru* blob, Direction direction) {
    if (type != kFloat32 && type != kU8 && type != kU16) return NetStatus::unsupported;
    const View inside = view(blob);
    if (!data || !inside.data) return NetStatus::invalid;
    if (elementBytes(type) != inside.elementBytes) return NetStatus::unsupported;

    const Alignment alignment(align);
    const bool flat = layout == kNCHW || layout == kNHWC;
    const bool deep = type == kFloat32 && (layout == kNCDHW || layout == kNDHWC);
    if (flat || deep) {
        if (blob->layout != (flat ? kNCHW : kNCDHW)) return NetStatus::unsupported;
        if (inside.count() == 0) return NetStatus::ok;
        return transfer(userTensor(data, layout, alignment, inside), inside, direction);
    }
    switch (layout) {
        case kNV21:
        case kNV12:
        case kYV12:
        case kI420:
        case kYUV422P:
        case kOnePlane:
            if (type != kU8) return NetStatus::unsupported;
            return transferPlanes(data, layout, alignment, *blob, direction);
        default:
            return NetStatus::unsupported;
    }
}

NetStatus input(TovN_Net_Stru* net, const InputOp& op) {
    const TovN_Blob_Stru* const blob = top(net, op);
    if (op.user_data_type == kNone) {
        return blob && blob->data_type == kNone ? NetStatus::ok : NetStatus::invalid;
    }
    return transferAll(op.user_data, op.user_data_type, op.user_layout, op.align, blob, Direction::in);
}

NetStatus output(TovN_Net_Stru* net, const OutputOp& op) {
    return transferAll(op.user_data, op.user_data_type, op.user_layout, op.align, bottom(net, op),
                       Direction::out);
}

/// Pictures in planes need a tensor without gaps.
template <class Op, class F>
NetStatus withPacked(TovN_Net_Stru* net, uint32_t offset, F f) {
    const auto& op = *at<Op>(net, offset);
    PackedTensors packed;
    NN_TRY(packed.pack(net, op));
    const NetStatus status = f(net, op);
    packed.unpack();
    return status;
}

}  // namespace

NetStatus runInput(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    return withPacked<InputOp>(net, offset, input);
}

NetStatus runOutput(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    return withPacked<OutputOp>(net, offset, output);
}

}  // namespace tov::nn::portable
