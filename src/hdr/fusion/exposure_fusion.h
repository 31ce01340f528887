// Fusion of three exposures by weights. Unlike hdrPyramidFusion, which mixes two frames, sides are halved
// upwards on every level, and the rounding differs.
#pragma once

#include <array>

#include "base/plane.h"
#include "base/status.h"
#include "hdr/fusion/pyramid_fusion.h"
#include "tovalin/parallel.h"

namespace tov {

using Exposures = std::array<WeightedPlane, 3>;

/// (w1 x1 + w2 x2 + w3 x3) / (w1 + w2 + w3), rounded half up; x3 where all weights are 0.
constexpr int weightedMean(int sum, int weights, int third) {
    return weights ? (weights + 2 * sum) / (2 * weights) : third;
}

/// ceil(log2(side)): the steps to a single pixel.
int levelsToPixel(int side);

/// In levels with four more bits, which may overshoot.
Status fuseExposures(QcvParallelPool* pool, const Exposures& exposures, Plane<int16_t> mixture, int levels);

/// As 8-bit levels. Where more than 1 % of the pixels overshoot at one end, all are squeezed until only that
/// many do. `mixture` may be one of the exposures.
Status fuseExposures(QcvParallelPool* pool, const Exposures& exposures, Plane<uint8_t> mixture, int levels);

/// Pixel by pixel.
void meanOfExposures(QcvParallelPool* pool, const Exposures& exposures, Plane<uint8_t> mixture);

/// Raises dark levels and lowers bright ones by up to 16; 0, the middle and 255 stay.
const std::array<uint8_t, 256>& fusionContrastTable();

}  // namespace tov
