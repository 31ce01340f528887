// The chroma of the resizes that only interpolate luma: each pair of destination pixels gets the samples of
// the source pair at or before its position.
#pragma once

#include <algorithm>
#include <cstdint>
#include <type_traits>

#include "base/plane.h"

namespace tov {

/// Where a layout keeps the U and the V sample that two neighbouring pixels share.
template <class Byte>
struct ChromaView {
    Byte* u;
    Byte* v;
    int step;                  ///< bytes from one pair's sample to the next one's
    ptrdiff_t uPitch, vPitch;  ///< bytes from one chroma row to the next
    int rowShift;              ///< 1 when two luma rows share a chroma row
    int pairs, rows;           ///< an odd last column or row has no chroma

    operator ChromaView<const uint8_t>() const requires(!std::is_const_v<Byte>) {
        return {u, v, step, uPitch, vPitch, rowShift, pairs, rows};
    }
};

/// Interleaved pairs in the order U, V; `width` and `height` are the image's.
template <class Byte>
ChromaView<Byte> uvPairs(Byte* plane, ptrdiff_t pitch, int width, int height, int rowShift) {
    return {plane, plane + 1, 2, pitch, pitch, rowShift, width / 2, height >> rowShift};
}
template <class Byte>
ChromaView<Byte> vuPairs(Byte* plane, ptrdiff_t pitch, int width, int height, int rowShift) {
    return {plane + 1, plane, 2, pitch, pitch, rowShift, width / 2, height >> rowShift};
}
template <class Byte>
ChromaView<Byte> uvPlanes(Byte* u, ptrdiff_t uPitch, Byte* v, ptrdiff_t vPitch, int width, int height,
                          int rowShift) {
    return {u, v, 1, uPitch, vPitch, rowShift, width / 2, height >> rowShift};
}
/// Between the luma bytes of a YUYV image.
template <class Byte>
ChromaView<Byte> yuyvChroma(Byte* image, ptrdiff_t pitch, int width, int height) {
    return {image + 1, image + 3, 4, pitch, pitch, 0, width / 2, height};
}

/// Writes the chroma row that starts at luma row `y` of `dst`, if there is one, from the one that belongs to
/// luma row `sourceY`. `columns` holds the source column of each destination column, short of the last one.
inline void copyChromaRow(const ChromaView<const uint8_t>& src, int sourceY, const uint16_t* columns,
                          const ChromaView<uint8_t>& dst, int y) {
    const int row = y >> dst.rowShift;
    if (row << dst.rowShift != y || row >= dst.rows) return;
    uint8_t* const u = dst.u + row * dst.uPitch;
    uint8_t* const v = dst.v + row * dst.vPitch;
    if (src.pairs < 1 || src.rows < 1) {
        for (int k = 0; k < dst.pairs; ++k) u[k * dst.step] = v[k * dst.step] = 128;
        return;
    }
    const int from = std::min(sourceY >> src.rowShift, src.rows - 1);
    const uint8_t* const srcU = src.u + from * src.uPitch;
    const uint8_t* const srcV = src.v + from * src.vPitch;
    for (int k = 0; k < dst.pairs; ++k) {
        const int pair = (columns[2 * k] >> 1) * src.step;
        u[k * dst.step] = srcU[pair];
        v[k * dst.step] = srcV[pair];
    }
}

}  // namespace tov
