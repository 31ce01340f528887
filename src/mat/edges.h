// First derivatives of 8-bit planes, and what is made of them: capped gradients and thin edges.
#pragma once

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/memory.h"
#include "tovalin/parallel.h"

namespace tov {

/// Derivatives over 3 x 3 pixels, smoothed across with 1 2 1 (Sobel) or 3 10 3 (Scharr). Dx is 0 in the first
/// and last column, dy in the first and last row; the other two edges are mirrored. Planes of a single column
/// give 0.
void sobelDx(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<int16_t> dst);
void sobelDy(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<int16_t> dst);
void scharrDx(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<int16_t> dst);
void scharrDy(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<int16_t> dst);

/// min(|Sobel dx|, cap), or 0 below `threshold`. The first and last column hold `cap`, which is 0 to 127.
void edgeGradientThreshold(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, int threshold,
                           int cap);
/// The same for dy, with 0 in the first and last row.
void edgeGradientThreshold2(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                            int threshold, int cap);

/// Thin edges (255, else 0): local maxima of the gradient above `low` that connect to one above `high`.
/// `squared` measures the gradient by its length instead of |dx| + |dy|. Each of up to four bands is searched
/// by itself, so the result depends on `bandCount`; with a pool and a count below 1 nothing is written.
Status edgeDetect(QcvParallelPool* pool, int bandCount, Plane<const uint8_t> src, Plane<uint8_t> dst,
                  bool squared, double low, double high, PlatMemHandle memory = nullptr);

}  // namespace tov
