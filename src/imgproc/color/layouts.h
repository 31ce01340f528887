// How each pixel format lies in memory, and rows of it as planar pieces that the compiler's vectors can work
// on.
#pragma once

#include <cstddef>
#include <cstdint>

#include "tovalin/types.h"

namespace tov {

using Image = __tag_PXFR_OFFSCREEN;

/// Pixels that are worked on at a time, so that all pieces stay in the cache.
constexpr int kPiece = 512;

struct YuvLayout {
    int lumaStep, lumaOffset;  ///< in plane 0
    int uPlane, uOffset, vPlane, vOffset;
    int chromaStep;
    int shiftX, shiftY;  ///< 2^shift pixels share a chroma sample
};

constexpr bool isYuv(uint32_t format) { return format >= 0x401 && format != TOV_GRAY8 && format < TOV_NV41; }

constexpr YuvLayout yuvLayout(uint32_t format) {
    switch (format) {
        case TOV_YUV:
            return {3, 0, 0, 1, 0, 2, 3, 0, 0};
        case TOV_YUYV:
            return {2, 0, 0, 1, 0, 3, 4, 1, 0};
        case TOV_YVYU:
            return {2, 0, 0, 3, 0, 1, 4, 1, 0};
        case TOV_UYVY:
            return {2, 1, 0, 0, 0, 2, 4, 1, 0};
        case TOV_VYUY:
            return {2, 1, 0, 2, 0, 0, 4, 1, 0};
        case TOV_I420:
            return {1, 0, 1, 0, 2, 0, 1, 1, 1};
        case TOV_I422V:
            return {1, 0, 1, 0, 2, 0, 1, 0, 1};
        case TOV_I422H:
            return {1, 0, 1, 0, 2, 0, 1, 1, 0};
        case TOV_I444:
            return {1, 0, 1, 0, 2, 0, 1, 0, 0};
        case TOV_YV12:
            return {1, 0, 2, 0, 1, 0, 1, 1, 1};
        case TOV_YV24:
            return {1, 0, 2, 0, 1, 0, 1, 0, 0};
        case TOV_NV12:
            return {1, 0, 1, 0, 1, 1, 2, 1, 1};
        case TOV_NV21:
            return {1, 0, 1, 1, 1, 0, 2, 1, 1};
        case TOV_LPI422H:
            return {1, 0, 1, 0, 1, 1, 2, 1, 0};
        default:
            return {};
    }
}

/// Packed colour: where the bytes of a pixel are.
struct ColorLayout {
    int size, r, g, b, a;  ///< a: -1 without alpha
};

constexpr ColorLayout colorLayout(uint32_t format) {
    switch (format) {
        case TOV_BGR888:
            return {3, 2, 1, 0, -1};
        case TOV_RGB888:
            return {3, 0, 1, 2, -1};
        case TOV_BGRA8888:
            return {4, 2, 1, 0, 3};
        case TOV_RGBA8888:
            return {4, 0, 1, 2, 3};
        case TOV_ARGB8888:
            return {4, 1, 2, 3, 0};
        default:
            return {};
    }
}

/// A piece of a row as three planes.
struct Piece {
    uint8_t a[kPiece], b[kPiece], c[kPiece];
};

/// Each element for two pixels.
template <class T>
void twice(const T* from, int count, T* __restrict to) {
    for (int i = 0; i < count; ++i) to[2 * i] = to[2 * i + 1] = from[i];
}

/// Every `step`-th byte.
void gather(const uint8_t* from, int step, int count, uint8_t* __restrict to);

inline uint8_t* rowOf(const Image& image, int plane, int y) {
    return image.planes[plane] + static_cast<ptrdiff_t>(y) * image.pitches[plane];
}

/// R, G, B of a piece of a packed row.
void readColor(const Image& image, const ColorLayout& layout, int x, int y, int count, Piece& rgb);
void writeColor(const Image& image, const ColorLayout& layout, int x, int y, int count, const Piece& rgb,
                uint8_t alpha);

/// Writes luma, and the chroma samples of the row when it has any; `chroma` holds U in b and V in c.
void writeYuv(const Image& image, uint32_t format, int x, int y, int count, const Piece& yuv);

}  // namespace tov
