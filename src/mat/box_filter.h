// Mean over a square window, in time independent of its size.
#pragma once

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

/// dst(x, y) = (S R + 2^21) >> 22, where S sums the (2 radius + 1)^2 window of `src` around (x, y), edge
/// pixels repeated outside, and R = 2^22 / (2 radius + 1)^2 rounded down. Up to radius 4 that is the rounded
/// mean; beyond, a sum now and then comes out one lower. The planes have one size and don't overlap.
Status boxFilter(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, int radius);

/// The sums themselves, modulo 2^32, for three interleaved channels: both planes are three times as wide as
/// the image.
Status boxSumC3(QcvParallelPool* pool, Plane<const uint32_t> src, Plane<uint32_t> dst, int radius);

}  // namespace tov
