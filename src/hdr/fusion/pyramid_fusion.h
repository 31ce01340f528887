// Mixes two pictures by weights without visible seams: coarse structures over wide distances, fine ones over
// short ones.
#pragma once

#include <cstdint>

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

/// A plane and its part in the mixture.
struct WeightedPlane {
    Plane<const uint8_t> pixels, weight;
};

/// The mixture in 1/16 levels. Every level of both Laplacian pyramids becomes the mean of the two, weighted
/// by the Gaussian pyramids of the weights; where both weights are 0, it is that of `b`. Details may
/// overshoot 0 to 4080. `levels` 0 goes down to single pixels; 1 mixes pixel by pixel. All planes have one
/// size.
Status hdrPyramidFusion(QcvParallelPool* pool, const WeightedPlane& a, const WeightedPlane& b,
                        Plane<int16_t> mixture, int levels = 0);

/// The same, rounded to whole levels from 0 to 255. `mixture` may be one of the sources.
Status hdrPyramidFusion(QcvParallelPool* pool, const WeightedPlane& a, const WeightedPlane& b,
                        Plane<uint8_t> mixture, int levels = 0);

}  // namespace tov
