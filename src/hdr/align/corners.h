// Picks the corners that the alignment tracks, spread over the whole picture.
#pragma once

#include <array>

#include "base/plane.h"
#include "base/status.h"

namespace tov {

struct CornerList {
    struct Corner {
        int x, y;
        int strength;
    };
    std::array<Corner, 100> at;
    int count = 0;
};

/// Looks at the gradients of a picture, summed up over 3 x 3 pixels, up to 10 pixels from its edges. Each of
/// 5 x 4 cells, 5 along the longer side, gives at most five corners. Where one comes closer to another than a
/// twentieth of the longer side, the stronger one stays.
Status KME_CalcHarrisPoints(Plane<const int8_t> dx, Plane<const int8_t> dy, CornerList& corners);

}  // namespace tov
