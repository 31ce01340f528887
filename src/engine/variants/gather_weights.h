// Other gather weights than those of engine/refocus/blur_levels.h, from the same input.
#pragma once

#include "engine/refocus/blur_levels.h"

namespace tov {

/// As gatherWeightMapMT, with weights in steps of 16: they leave room for larger kernels.
void gatherWeightMapQ4MT(QcvParallelPool* pool, const GatherInput& in, Plane<int16_t> weights,
                         Plane<uint8_t> highlights, int area);

/// As gatherWeightGainMapMT, but each highlight's gain is multiplied by its `factors`, up to 255; where that
/// is 0, it gets 1. `highlights` marks them.
void gatherWeightScaledGain(const GatherInput& in, Plane<const uint8_t> factors, Plane<int16_t> weights,
                            Plane<uint8_t> gains, Plane<uint8_t> highlights, int area);

}  // namespace tov
