#pragma once

#include <algorithm>

#include "base/plane.h"

namespace tov {

/// The value at a pixel, between the cells of a grid with one for 4 x 4 pixels.
inline int upsampleGhostGrid4x(Plane<const uint8_t> grid, int x, int y) {
    const int column = x >> 2, fx = x & 3, fy = y & 3, next = std::min(column + 1, grid.width - 1);
    const uint8_t *const upper = grid.row(std::min(y >> 2, grid.height - 1)), *const lower = grid.row(
                                                                                  std::min((y >> 2) + 1,
                                                                                           grid.height - 1));
    const int at = std::min(column, grid.width - 1);
    return (((4 - fx) * lower[at] + fx * lower[next]) * fy +
            ((4 - fx) * upper[at] + fx * upper[next]) * (4 - fy) + 4) >>
           4;
}

}  // namespace tov
