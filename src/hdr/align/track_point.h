// Follows single points from one picture to another of the same brightness.
#pragma once

#include "hdr/align/pyramid.h"

namespace tov {

struct TrackedPoint {
    float x = 0, y = 0;       ///< exact to 1/16 pixel
    int column = 0, row = 0;  ///< the pixel that this lies in
    bool found = false;
};

/// Where `to` shows what `from` shows at (x, y). Both have the same size and number of levels.
///
/// On each level, from the smallest up, a window of 21 x 21 pixels moves until the difference between the
/// pictures no longer correlates with the gradients. A point is lost where the window has no structure to
/// hold on to, where it moves by more than the radius, and within 3 pixels of the edges.
TrackedPoint TrackGrayPoint(const Pyramid& from, const GradientPyramid& gradients, const Pyramid& to, float x,
                            float y);

}  // namespace tov
