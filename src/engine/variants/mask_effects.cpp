/*
 * Strengthens colours or softens detail where a mask is set. The log boost and the smoothing get a
 * soft weight from fadeInside and blend their result in with it, while the linear boost applies
 * the mask directly. Both boosts first tabulate a gain per distance from gray, then run it over
 * the chroma pairs through changePairs. Scratch maps are obtained before anything is written to
 * the picture.
 */
#include "engine/variants/mask_effects.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "base/numeric.h"
#include "engine/filters/morphology.h"
#include "mat/box_filter.h"
#include "mat/image_mat.h"
#include "mat/map_pixels.h"
#include "mat/masks.h"
#include "mat/scratch_maps.h"
#include "mat/variants/sharpen.h"

namespace tov {
namespace {

/// 255 inside the mask, falling off within a pixel of its edge, and 0 outside.
Status fadeInside(QcvParallelPool* pool, Plane<const uint8_t> mask, Plane<uint8_t> scratch,
                  Plane<uint8_t> weight) {
    // Any mask value becomes 255 first. Eroding before the blur makes the fade end at the mask's
    // edge instead of spilling over it.
    maskAboveThreshold(pool, mask, weight, 0);
    erode3x3(pool, weight, scratch);
    return boxFilter(pool, scratch, weight, 1);
}

// Reaches 128 for a value of 0, which is why the table has 129 entries.
int distanceFromGray(ChromaPair c) { return std::max(std::abs(c.v - 128), std::abs(c.u - 128)); }

using GainTable = std::array<int, 129>;  // by distance from gray, in 1/2^Bits

template <int Bits>
ChromaPair boosted(ChromaPair c, const GainTable& gains) {
    // One gain for both parts keeps the hue, apart from rounding and clamping. With 7 bits and
    // gain 192, a value of 148 becomes 158.
    const int gain = gains[static_cast<size_t>(distanceFromGray(c))];
    const auto scale = [gain](int value) { return clampU8(((value - 128) * gain >> Bits) + 128); };
    return {scale(c.v), scale(c.u)};
}

/// chroma = change(chroma, mask above it) for all pairs that have a pixel of the mask.
template <class Change>
void changePairs(QcvParallelPool* pool, Plane<const uint8_t> mask, Plane<ChromaPair> chroma, Change change) {
    // The upper left pixel of a block speaks for all four. Rounding up gives the last column of an
    // odd mask its pair.
    const int width = std::min(chroma.width, (mask.width + 1) / 2);
    forBands(pool, std::min(chroma.height, (mask.height + 1) / 2), bands(16, 16),
             [&](int first, int end, int) {
                 for (int y = first; y < end; ++y)
                     for (int x = 0; x < width; ++x)
                         chroma.at(x, y) = change(chroma.at(x, y), mask.at(2 * x, 2 * y));
             });
}

}  // namespace

Status boostChromaLog(QcvParallelPool* pool, Plane<const uint8_t> mask, float x, Plane<ChromaPair> chroma) {
    // Written this way round, the test also refuses NaN.
    if (!(x > 1)) return Status::invalid;
    constexpr int kNoise = 5, kOne = 1 << 14;
    GainTable gains;
    gains.fill(kOne);
    // Starting above 0 also avoids a division by zero. For x = 3, distance 64 gets 1.26 times, and
    // 128 stays as it is.
    for (int i = kNoise; i <= 128; ++i) {
        const double distance = i / 128.0,
                     curve = std::log((double{x} - 1) * distance + 1) / std::log(double{x});
        gains[static_cast<size_t>(i)] = static_cast<int>(curve * kOne / distance + 0.5);
    }
    const ScratchMaps<2> maps(mask.width, mask.height);
    if (!maps) return Status::noMemory;
    const auto [scratch, weight] = maps.planes;
    TOV_TRY(fadeInside(pool, mask, scratch, weight));
    changePairs(pool, weight, chroma, [&](ChromaPair c, int w) {
        const ChromaPair strong = boosted<14>(c, gains);
        const int half = (w + (w >> 7)) / 2;  // 128 of 256 at most
        const auto mix = [half](int a, int b) {
            return static_cast<uint8_t>((a * (256 - half) + b * half + 128) >> 8);
        };
        return ChromaPair{mix(c.v, strong.v), mix(c.u, strong.u)};
    });
    return Status::ok;
}

void boostChromaLinear(QcvParallelPool* pool, Plane<const uint8_t> mask, int target, int limit,
                       Plane<ChromaPair> chroma) {
    // Limit 50 gives 192, or 1.5 times. With target 40, distance 20 would need 256 and gets 192,
    // 32 gets 160, and from 40 on nothing changes.
    const int most = std::max((128 * limit + 12800) / 100, 128);
    GainTable gains;
    gains[0] = 128;
    for (int i = 1; i <= 128; ++i) gains[static_cast<size_t>(i)] = std::clamp(128 * target / i, 128, most);
    changePairs(pool, mask, chroma, [&](ChromaPair c, int m) { return m ? boosted<7>(c, gains) : c; });
}

Status smoothInMaskExp(QcvParallelPool* pool, Plane<const uint8_t> mask, int scale, int radius, int sigma,
                       Plane<uint8_t> image) {
    const ScratchMaps<2> maps(image.width, image.height);
    if (!maps) return Status::noMemory;
    const auto [filtered, weight] = maps.planes;
    // filtered serves as scratch here, so the weight must be done before the filter fills it.
    TOV_TRY(fadeInside(pool, mask, filtered, weight));
    TOV_TRY(expWeightFilter(pool, image, filtered, scale, radius, sigma));
    mapPixels(pool, image, image, filtered, weight, [](int a, int b, int w) {
        // Stretches 255 to 256, so that full weight gives exactly the filtered value.
        w += w >> 7;
        return (a * (256 - w) + b * w + 128) >> 8;
    });
    return Status::ok;
}

}  // namespace tov
