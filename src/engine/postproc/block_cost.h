// How much a place of an image differs from the others of its row. Repeating patterns and flat areas give
// small costs, and feature matches there can't be trusted.
#pragma once

#include "base/plane.h"

namespace tov {

/// The blocks that one is compared with: those whose centres lie from `from` to before `to` columns away, but
/// for the ones that overlap it by half and more. All blocks lie wholly inside the image's width.
struct BlockSearch {
    int size = 17;  ///< pixels along each side; odd
    int from = -40, to = 40;
};

/// The smallest sum of differences between the block around (x, y) and any other, 255 for each pixel when
/// there is none. The block lies wholly inside the image's height. Whoever only wants to know whether there
/// is a cost below some other one names that as `below`; the result then is such a cost, and not always the
/// smallest.
int minSadBlockCost(Plane<const uint8_t> image, int x, int y, const BlockSearch& search, int below = 0);

/// The same for the number of bits in which census codes differ, and a quarter of each pixel's difference.
int minCensusBlockCost(Plane<const uint32_t> codes, Plane<const uint8_t> image, int x, int y,
                       const BlockSearch& search, int below = 0);

}  // namespace tov
