// What the self-calibration finds, and the matcher and the depth camera go by.
#pragma once

namespace tov {

/// A feature found in both views, in pixels of the guide image and of the other view.
struct PointMatch {
    float x1, y1;
    float x2, y2;
    float score = 0;  ///< of the search that found it, which says what it means
};
static_assert(sizeof(PointMatch) == 20);

}  // namespace tov
