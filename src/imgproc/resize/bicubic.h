// The core of the bicubic resizes: cubic convolution with a = -0.5 over 4 x 4 samples, positions counted from
// the corner.
#pragma once

#include <cstdint>

#include "base/plane.h"

namespace tov {

/// Where a destination column lies: source column `index` and `fraction` / 1024 beyond it.
struct CubicPosition {
    int32_t index;
    int32_t fraction;
};

/// The positions of all columns. Those in [first, last) have all four taps inside the image.
struct CubicColumns {
    CubicPosition* at;
    int first;
    int last;
};

/// The source columns or rows that become the whole destination. Samples around them count, too.
struct CubicSpan {
    int first, size;
};

/// Fills `room`, one entry for each of `width` destination columns.
CubicColumns cubicColumns(int srcWidth, CubicSpan part, int width, CubicPosition* room);

/// Resizes into the rows [first, end) of `dst`:
///     dst(x, y) = clamp((sum of V(j) H(i) src(ix + i, iy + j) + 2^19) >> 20), i and j from -1 to 2,
/// with ix, iy the source position rounded down, edge samples repeated outside, and the weights H and V in
/// 1/1024. They sum to as much as 1027, so that flat areas may come out one level brighter. `rows` has room
/// for four destination rows.
void qcvResizeBicubicCore(Plane<const uint8_t> src, CubicSpan part, Plane<uint8_t> dst,
                          const CubicColumns& columns, int32_t* rows, int first, int end);

}  // namespace tov
