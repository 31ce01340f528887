// Small separable smoothing filters. Source and destination have one size unless stated, and don't overlap.
#pragma once

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

/// Weights 1 2 1 in both directions, rounded; edge pixels repeat outside.
Status blur3Tap(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);
/// The same with 1 4 6 4 1.
Status blur5Tap(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);
/// The same with 8 28 56 72 56 28 8, except that a column outside counts as the one in the window's middle.
Status blur7Tap(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);

/// One level of a pyramid: 1 4 6 4 1 around every second pixel, from the first one on, mirrored about the
/// edges. `dst` has half the size, rounded up.
Status pyrDownLevel(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);
/// The same for 1 or 3 interleaved channels, with edge pixels repeated. `dst` has half the size, rounded
/// either way. The last column of an even width isn't read.
Status pyrDownMT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, int channels = 1);
Status pyramidDownC3(QcvParallelPool* pool, Plane<const Bgr> src, Plane<Bgr> dst);

/// The rounded mean of 3 x 3 pixels. Edges are mirrored: the pixel outside is the one inside the edge pixel.
Status mean3x3Band(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);
inline constexpr auto& boxMean3x3Band = mean3x3Band;
/// The sum of the same window, modulo 2^32, for three interleaved channels: both planes are three times as
/// wide as the image.
Status boxSum3x3C3Band(QcvParallelPool* pool, Plane<const uint32_t> src, Plane<uint32_t> dst);

}  // namespace tov
