// Changes the size of a plane to any other. Samples stand at pixel centres: destination pixel d looks at
// (d + 0.5) * source size / destination size - 0.5.
//
// Use the fixed ratios in scale.h where they fit; they are faster.
#pragma once

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

/// Interpolates between the four nearest pixels, with weights in 1/128. Equal sizes copy; a
/// source without pixels is invalid.
Status resizeBilinear(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);
Status resizeBilinear(QcvParallelPool* pool, Plane<const ChromaPair> src, Plane<ChromaPair> dst);
Status resizeBilinear(QcvParallelPool* pool, Plane<const Bgr> src, Plane<Bgr> dst);

/// Takes the nearest pixel, the right or lower one of two that are equally near: for masks and labels.
void resizeNearest8(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);
void resizeNearest32(QcvParallelPool* pool, Plane<const uint32_t> src, Plane<uint32_t> dst);

/// The mean of everything that a destination pixel covers. Where either side grows, resizeBilinear.
Status resizeArea8(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);
Status resizeAreaC2(QcvParallelPool* pool, Plane<const ChromaPair> src, Plane<ChromaPair> dst);

}  // namespace tov
