// The lightest smoothing that still removes single-pixel noise: an alternative to boxMean3x3MT for images
// that are matched at full detail. No stage calls it.
#pragma once

#include "base/plane.h"
#include "tovalin/parallel.h"

namespace tov {

/// The rounded mean of 3 x 3 pixels, weighted 1 2 1 each way, the image mirrored about its edge pixels. The
/// planes have one size and don't overlap.
void gaussian3x3MT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);

}  // namespace tov
