// Halves, quarters and doubles planes. Destinations have the rounded-down size of the source, or twice its
// size; doubled ones may be one pixel larger still, and repeat the last one there.
#pragma once

#include "base/plane.h"
#include "tovalin/parallel.h"

namespace tov {

/// Rounded means of 2 x 2 and 4 x 4 pixels; halves round up, also below 0.
void downscale2xAverage(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);
void downscale2x16(QcvParallelPool* pool, Plane<const int16_t> src, Plane<int16_t> dst);
void downscale4xAverage(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);

/// The same for chroma; the quarter takes the mean of only the middle 2 x 2 pairs.
void downscale2xChroma(QcvParallelPool* pool, Plane<const ChromaPair> src, Plane<ChromaPair> dst);
void downscale4xChroma(QcvParallelPool* pool, Plane<const ChromaPair> src, Plane<ChromaPair> dst);

/// Doubles with pixel centres in line: each new pixel takes 9/16 of the nearest, 3/16 of the next two and
/// 1/16 of the fourth. For maps whose position matters.
void upscale2xBilinear(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);

/// Doubles with corners in line: even pixels are copies, the others means of their neighbours. As chroma is
/// sited in 4:2:0 images.
void upscale2xCopyPlane(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);
void upscale2xCopy(QcvParallelPool* pool, Plane<const ChromaPair> src, Plane<ChromaPair> dst);

}  // namespace tov
