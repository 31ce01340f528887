// Makes dense 8-bit maps from sparse ones, such as depths of single points: by segments of the picture, or
// from similar pixels nearby. 0 is a pixel without a value. Confidences go up to 16384, which values that
// were there before have.
#pragma once

#include "base/plane.h"
#include "base/status.h"

namespace tov {

constexpr int32_t kFullConfidence = 16384;

/// Gives all pixels of a segment the mean of its values. They are the less certain the more the values vary
/// and the further away they are. Segments without values stay; `labels` run from 0 to `last`, and pixels
/// with others stay, too.
Status segmentMeanFill(Plane<const int32_t> labels, int last, Plane<uint8_t> map, Plane<int32_t> confidence);

/// The same with a plane through three values or more. Segments with fewer, or whose values lie in a line,
/// stay.
Status segmentPlaneFill(Plane<const int32_t> labels, int last, Plane<uint8_t> map, Plane<int32_t> confidence);

/// Fills every gap with the median of the values up to 10 pixels away whose guide pixels are alike. The guide
/// may have another size. Pixels without such neighbours stay 0, and so does their confidence.
Status guidedHoleFillMedian(Plane<uint8_t> map, Plane<const uint8_t> guide, Plane<int32_t> confidence);

/// Below 0 when a comes before b.
constexpr int byteCompareAscending(uint8_t a, uint8_t b) { return a - b; }

}  // namespace tov
