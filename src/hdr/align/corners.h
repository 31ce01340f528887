// Picks the corners that the alignment tracks, spread over the whole picture.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <span>

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/types.h"

namespace tov {

/// About twice the smaller eigenvalue of the matrix xx xy; xy yy, at least 0. High at corners, 0 along edges.
/// The root of the sum of two squares is taken from the larger and the smaller number, to within 2 %.
inline int cornerStrength(int xx, int xy, int yy) {
    const int p = std::abs(xx - yy), q = std::abs(2 * xy), high = std::max(p, q), low = std::min(p, q);
    const int root =
        53 * high < 128 * low ? (217 * high + 145 * low + 255) >> 8 : high + ((51 * low + 255) >> 8);
    return xx + yy - std::min(root, xx + yy);
}

struct Corner {
    int x, y;
    int strength;
};

/// Where corners may lie, and how densely.
struct CornerGrid {
    int distance;  ///< of any two, in pixels
    int cols, rows;
    int perCell;      ///< attempts, also those that come to nothing
    __tag_rect part;  ///< inside the picture
};

/// Looks at the gradients of a picture, summed up over 3 x 3 pixels. Of two corners too close to each other
/// the stronger one stays; so it does when `corners` is full. `count` says how many there are.
Status KME_CalcHarrisPoints(Plane<const int8_t> dx, Plane<const int8_t> dy, const CornerGrid& grid,
                            std::span<Corner> corners, int& count);

}  // namespace tov
