// Marks thin structures, which a depth camera overlooks: correlation with small kernels, and the strongest
// answer to a line in any of four directions.
#pragma once

#include "base/plane.h"
#include "base/status.h"

namespace tov {

/// dst(x, y) = sum of kernel(i, j) src(x - kernel width / 2 + i, y - kernel height / 2 + j), kept to 8 bits.
/// Pixels whose window isn't wholly inside are copied. The planes don't overlap.
void convolveU8Int(Plane<const uint8_t> src, Plane<const int32_t> kernel, Plane<uint8_t> dst);

/// The largest a - 2 b + c of pixels a, b and c that lie `step` apart along a row, a column or a diagonal, b
/// in the middle. Invalid: a step below 1.
Status secondDiffMaxResponse(Plane<const uint8_t> src, int step, Plane<uint8_t> dst);

}  // namespace tov
