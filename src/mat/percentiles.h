// The value range of an 8-bit map without its extremes: `perMille` thousandths of the samples are cut off at
// each end. 500 gives the median twice; 0 the smallest and largest value. Maps are sampled at every second
// row and column.
#pragma once

#include "base/plane.h"

namespace tov {

/// An empty sample gives low 255 and high 0, and 255 for its median.
struct Percentiles {
    int low = 255;
    int high = 0;
};

/// All values; every pixel counts in images with a side below 16.
Percentiles imagePercentileRange(Plane<const uint8_t> map, int perMille);
/// Values other than 0.
Percentiles mapPercentileRange(Plane<const uint8_t> map, int perMille);
/// Values other than 0 where the guide is above `above`.
Percentiles mapPercentileRangeMasked(Plane<const uint8_t> map, Plane<const uint8_t> guide, int perMille,
                                     int above);
/// All values where the guide is above `above`.
Percentiles mapPercentileRange3(Plane<const uint8_t> map, Plane<const uint8_t> guide, int perMille,
                                int above);

}  // namespace tov
