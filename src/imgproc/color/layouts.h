// Rows of every pixel format as planar pieces that the compiler's vectors can work on.
#pragma once

#include <cstddef>
#include <cstdint>

#include "imgproc/image/layout.h"

namespace tov {

/// Pixels that are worked on at a time, so that all pieces stay in the cache.
constexpr int kPiece = 512;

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
void readColor(const Image& image, const Layout& layout, int x, int y, int count, Piece& rgb);
void writeColor(const Image& image, const Layout& layout, int x, int y, int count, const Piece& rgb,
                uint8_t alpha);

/// Writes luma, and the chroma samples of the row when it has any; `chroma` holds U in b and V in c.
void writeYuv(const Image& image, const Layout& layout, int x, int y, int count, const Piece& yuv);

}  // namespace tov
