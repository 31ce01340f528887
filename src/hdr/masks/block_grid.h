// The coarse grid on which whole regions are judged: one cell for 4 x 4 working pixels, in a frame of one
// more cell on each side. Cell (1, 1) covers the working pixels from (0, 0) on.
#pragma once

#include "base/plane.h"

namespace tov {

inline constexpr int kHdrCell = 4;  ///< working pixels per cell, in each direction

/// Sets a cell when any pixel of its first or third row is set. Pixels beyond the last whole cell don't
/// count.
void hdrMaskToBlockGrid(Plane<const uint8_t> mask, Plane<uint8_t> cells);

/// Sets every pixel that a set cell reaches when cells are interpolated, in their nominal places: from the
/// upper and the own row of cells, the own and the right column. Pixels lie within the inner cells.
void hdrBlockGridToMask(Plane<const uint8_t> cells, Plane<uint8_t> mask);

}  // namespace tov
