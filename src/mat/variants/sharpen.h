// The opposite of smoothing. Source and destination have one size and don't overlap.
#pragma once

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

/// Local contrast: moves every pixel away from the mean m of the (2 radius + 1)^2 pixels around it,
///     dst = src + d G(d) / 128,  d = max(src - m, -25),  G(d) = scale (1 - exp(-d^2 / (2 sigma^2))),
/// so that differences up to about sigma, which are noise, hardly grow. G is rounded, m and dst rounded down.
Status expWeightFilter(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, int scale,
                       int radius, int sigma);

}  // namespace tov
