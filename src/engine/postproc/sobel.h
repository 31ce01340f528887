// The horizontal derivative at one pixel, for the passes that make something of it.
#pragma once

#include "base/plane.h"
#include "engine/postproc/mirror.h"

namespace tov {

/// The three rows around row y.
struct SobelRows {
    const uint8_t *above, *at_, *below;

    SobelRows(Plane<const uint8_t> src, int y)
        : above(src.row(mirrored(y - 1, src.height))),
          at_(src.row(y)),
          below(src.row(mirrored(y + 1, src.height))) {}

    /// For columns that have both neighbours.
    int at(int x) const {
        return above[x + 1] - above[x - 1] + 2 * (at_[x + 1] - at_[x - 1]) + below[x + 1] - below[x - 1];
    }
};

}  // namespace tov
