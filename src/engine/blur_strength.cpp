/*
 * Measures how far a scene's depths spread around the focus and derives blur settings from it.
 * effectiveSpread turns depth levels into a spread of disparities, the quantity that autoBlur and
 * depthOfFieldValue take and limit to ranges from the context. The median and the point mapping
 * serve to read a depth map at a place given in a source image.
 */
#include "engine/blur_strength.h"

#include <algorithm>

#include "base/numeric.h"

namespace tov {

int medianDepth5x5(Plane<const uint8_t> map, int x, int y) {
    uint8_t values[25];
    int count = 0;
    for (int row = std::max(y - 2, 0); row <= std::min(y + 2, map.height - 1); ++row)
        for (int column = std::max(x - 2, 0); column <= std::min(x + 2, map.width - 1); ++column)
            values[count++] = map.at(column, row);
    if (count == 0) return 0;
    std::sort(values, values + count);
    // Four values 3, 5, 8 and 9 give (5 + 8 + 1) >> 1 = 7.
    return count % 2 ? values[count / 2] : (values[count / 2 - 1] + values[count / 2] + 1) >> 1;
}

__tag_point toMap(__tag_point source, MatSize sourceSize, MatSize mapSize) {
    const auto scale = [](int at, int from, int to) {
        // Clamping first keeps the result below `to`; the 64-bit product can't overflow.
        return static_cast<int>(int64_t{std::clamp(at, 0, from - 1)} * to / from);
    };
    return {scale(source.x, sourceSize.width, mapSize.width),
            scale(source.y, sourceSize.height, mapSize.height)};
}

float effectiveSpread(const Depth& depth, const DepthSpan& span) {
    const auto offset = static_cast<float>(depth.disparityOffset),
               range = static_cast<float>(depth.disparityRange);
    const auto disparity = [&](int level) {
        return (static_cast<float>(255 - level) + offset) * range * 16 / 255 * 0.0625f - offset;
    };
    const float near = disparity(span.low) - disparity(span.focus);
    const float far = disparity(span.focus) - disparity(span.high);
    float share = 32;  // thirty-seconds of the near side that count
    // The near side counts 11/32 but never pulls the result below the far side: near 64 and far 10
    // give 22, near 20 and far 10 give 10.
    if (near > far) share = near * 11 * 0.03125f > far ? 11 : far * 32 / near;
    return std::max(near * share * 0.03125f, far);
}

BlurStrength autoBlur(const TovZvkContext& c, float spread) {
    const int upper = c.autoBlurUpper, lower = c.autoBlurLower, middle = (upper + lower) / 2;
    const float weight = c.autoBlurWeight;
    const float capped = std::max(std::min(spread, static_cast<float>(upper)), static_cast<float>(lower));
    const bool wide = capped > static_cast<float>(middle);
    const int divisor = wide ? upper - middle : middle - lower;
    const float position =
        divisor > 0 ? (capped - static_cast<float>(lower)) / static_cast<float>(divisor) : 0.0f;
    BlurStrength result{std::max(position * weight + (1 - weight), 0.4f), 1.0f};
    // With limits 20 and 100, a spread of 80 gives (100 - 80) / 40 = 0.5.
    if (wide && upper > middle)
        result.curveFactor = (static_cast<float>(upper) - capped) / static_cast<float>(upper - middle);
    return result;
}

float depthOfFieldValue(const TovZvkContext& c, float spread) {
    const auto lower = static_cast<float>(c.dofRangeLower), upper = static_cast<float>(c.dofRangeUpper);
    // An empty range would divide by zero below.
    if (upper <= lower) return 0;
    return (std::min(std::max(spread, lower), upper) - lower) / (upper - lower) * c.dofRangeScale;
}

}  // namespace tov
