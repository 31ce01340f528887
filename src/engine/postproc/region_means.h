// From the sums over a pixel's region to its smoothed costs.
#pragma once

#include "engine/postproc/region_sums.h"

namespace tov {

/// out[i] = (sum[i] + pixels / 2) / pixels, rounded down.
template <class Count>
inline void writeMeans(const RegionSum& sum, Count count, uint8_t* __restrict out) {
    const uint32_t* __restrict high = sum.high;
    const uint32_t* __restrict low = sum.low;
    // Multiplying half a unit above the whole number by a float reciprocal truncates to the exact quotient
    // for every divisor up to 67 x 67. Larger regions need other arms than the usual ones.
    constexpr uint32_t kExact = 67 * 67;
    if (sum.pixels > kExact) {
        for (int i = 0; i < count; ++i) {
            out[i] = static_cast<uint8_t>((high[i] - low[i] + sum.pixels / 2) / sum.pixels);
        }
        return;
    }
    const float reciprocal = 1.0f / static_cast<float>(sum.pixels);
    const float half = static_cast<float>(sum.pixels / 2) + 0.5f;
    for (int i = 0; i < count; ++i) {
        const auto total = static_cast<float>(static_cast<int32_t>(high[i] - low[i]));
        out[i] = static_cast<uint8_t>(static_cast<int32_t>((total + half) * reciprocal));
    }
}

}  // namespace tov
