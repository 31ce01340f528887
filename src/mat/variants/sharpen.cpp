#include "mat/variants/sharpen.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/numeric.h"
#include "mat/box_sums.h"

namespace tov {
namespace {

/// Moves each pixel away from the mean of its window, whose sum is high[x] - low[x]. `gain` is that of the
/// difference 0.
void expWeightOutputRow(const uint8_t* in, const uint32_t* low, const uint32_t* high, uint32_t reciprocal,
                        const int32_t* gain, int width, uint8_t* out) {
    for (int x = 0; x < width; ++x) {
        const int mean = static_cast<int>((high[x] - low[x]) * reciprocal >> 22);
        const int d = std::max(in[x] - mean, -25);
        out[x] = clampU8((in[x] * 128 + d * gain[d]) >> 7);
    }
}

}  // namespace

Status expWeightFilter(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, int scale,
                       int radius, int sigma) {
    // A difference's gain; the table is as long as differences can be, d + 255 = 0 .. 510.
    std::array<int32_t, 511> gain;
    const auto s = static_cast<float>(sigma);
    for (int d = 0; d < 256; ++d) {
        const float curve = 1 - std::exp(static_cast<float>(-d * d) / ((s + s) * s));
        const auto value = truncSat<int32_t>(curve * static_cast<float>(scale) + 0.5f);
        gain[static_cast<size_t>(255 + d)] = gain[static_cast<size_t>(255 - d)] = value;
    }
    const uint32_t reciprocal = boxReciprocal(radius);
    return forBoxSums<1>(pool, src, radius, [=, &gain](int y, const uint32_t* low, const uint32_t* high) {
        expWeightOutputRow(src.row(y), low, high, reciprocal, gain.data() + 255, src.width, dst.row(y));
    });
}

}  // namespace tov
