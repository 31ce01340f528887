// Small separable smoothing filters for 8-bit planes. Source and destination have one size and don't overlap.
#pragma once

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

Status blur3Tap(QcvParallelPool* pool, Plane<const uint8_t> src,
                Plane<uint8_t> dst);  ///< 1 2 1 in both directions
Status blur5Tap(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);  ///< 1 4 6 4 1
/// 8 28 56 72 56 28 8. A column outside counts as the pixel in the middle; the other two repeat the edge.
Status blur7Tap(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);

/// The rounded mean of 3 x 3 pixels; the pixel beyond an edge is the one inside it, mirrored.
Status mean3x3Band(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);

}  // namespace tov
