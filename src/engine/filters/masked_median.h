// Medians of selected pixels. All other pixels of `dst` keep their values, so callers pass the map itself as
// `dst` and a copy of it as `src`. The planes don't overlap.
#pragma once

#include <cstdint>

#include "base/plane.h"
#include "tovalin/parallel.h"

namespace tov {

/// Where `mask`, a plane of the image's size, isn't 0: the median of the (2 radius + 1)^2 values around the
/// pixel. Pixels whose window doesn't lie wholly inside the image keep their value.
void maskedMedian(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                  Plane<const uint8_t> mask, int radius);

/// The same with a mask of half the image's size, rounded up, whose pixels stand for 2 x 2 image pixels. With
/// an odd radius, one column more keeps its value on the left, and on the right if the width is even.
///
/// With a pool, the mask value m also weighs the median:
///
///     dst = ((255 - m) dst + m median + 128) >> 8
///
/// so a full mask gives the median up to 128, and one less above. Without a pool, dst = median wherever m
/// isn't 0.
void maskedMedianHalfRes(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                         Plane<const uint8_t> mask, int radius);

}  // namespace tov
