// What all passes that make gather weights start from at each pixel.
#pragma once

#include <array>
#include <limits>

#include "base/numeric.h"
#include "engine/refocus/blur_levels.h"
#include "imgproc/parallel/bands.h"

namespace tov {

/// By how much a pixel's weight grows with its brightness, in 1/65536 per level, for every focus weight.
constexpr std::array<int32_t, 256> kHighlightSlope = {23051, 21689, 20240, 18763, 17477, 16237, 15103,
                                                      13913, 12643, 11353, 10218, 8900,  7607,  6358,
                                                      5155,  4007,  2963,  1920,  816};

struct GatherPixel {
    int blur;  ///< 1 to 126
    int gain;  ///< 1 to 90
};

/// body(y, width, pixel) for each row, where pixel(x) is a GatherPixel.
template <class Body>
void forGatherPixels(QcvParallelPool* pool, const GatherInput& in, Plane<int16_t> weights, const Body& body) {
    forBands(pool, weights.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const uint8_t* const focus = in.focusWeights.row(y);
            const uint8_t* const bright = in.brightness.row(y);
            const uint8_t* const sharp = in.sharpness.row(y);
            body(y, weights.width, [=](int x) {
                return GatherPixel{127 - sharp[x], (bright[x] * kHighlightSlope[focus[x]] >> 16) + 1};
            });
        }
    });
}

/// The weight of a highlight whose gain is kept beside it. The gain exceeds 2 there.
inline int dimmed(int gain) { return static_cast<int>(128.0f / static_cast<float>(gain)); }

/// The largest weight with which sums over a kernel of `area` pixels stay below 2^31.
inline int weightCap(int area) {
    return static_cast<int>(div0<int64_t>(std::numeric_limits<int32_t>::max(), int64_t{area} * 255));
}

}  // namespace tov
