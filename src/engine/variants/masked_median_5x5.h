// A median for selected parts of an image that need no soft transition, such as dead pixels. No stage calls
// it.
#pragma once

#include "base/plane.h"
#include "tovalin/parallel.h"

namespace tov {

/// maskedMedianHalfRes with radius 2 and without blending: any mask value but 0 writes the median as it is.
void maskedMedian5x5HalfRes(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                            Plane<const uint8_t> mask);

}  // namespace tov
