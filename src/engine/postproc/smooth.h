// Small smoothing and reduction of 8-bit images before matching.
#pragma once

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

/// The rounded mean of the 3 x 3 pixels around each pixel, the image mirrored about its edge pixels. The
/// planes have one size and don't overlap.
Status boxMean3x3MT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);

/// Halves an image of `channels` interleaved channels: dst(x, y) is the mean of the 5 x 5 pixels around
/// src(2x, 2y), weighted 1 4 6 4 1 each way and rounded. Edge pixels repeat outside. In the last column of an
/// image of even width the pixel at 2x repeats instead, and the image's last column has no weight.
Status pyrDownMT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, int channels = 1);

}  // namespace tov
