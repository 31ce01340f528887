/*
 * Derives per-pixel masks and weights from the blur levels. Thresholds and ramps are worked out
 * once per call from the level range or the kernel tables, and each output pixel then depends only
 * on the input pixels at its own place. The two sharpRamp functions supply the ramp that
 * levelRampMT applies.
 */
#include "engine/refocus/layer_passes.h"

#include <algorithm>

#include "mat/map_pixels.h"

namespace tov {

void diffThresholdMaskMT(QcvParallelPool* pool, Plane<const uint8_t> lowest, Plane<const uint8_t> levels,
                         const LevelRange& range, int topLevel, float step, Plane<uint8_t> jumpMask) {
    const float unit = std::max(static_cast<float>(range.count) * step * 0.03125f, step);
    const float sharp =
        static_cast<float>(std::max(static_cast<int>(static_cast<float>(topLevel) * 0.075f), range.min));
    // With 50 kernels, step 2, topLevel 100 and a minimum of 6, unit is 3.125 and sharp 7, so jump
    // is 9 and near 10. Beside a lowest level of 5, level 15 is marked and 14 isn't.
    const int jump = std::max(static_cast<int>(std::max(3 * unit + 0.5f, 0.5f * sharp)), 3);
    const int near = std::max(static_cast<int>(unit + sharp), 1);
    mapPixels(pool, jumpMask, lowest, levels, [=](uint8_t low, uint8_t level) {
        return static_cast<uint8_t>(low < near && level - low > jump ? 255 : 0);
    });
}

void maskZeroMT(QcvParallelPool* pool, Plane<const uint8_t> mask, Plane<uint8_t> map) {
    mapPixels(pool, map, mask, Plane<const uint8_t>(map),
              [](uint8_t m, uint8_t value) { return m ? uint8_t{0} : value; });
}

void levelRampMT(QcvParallelPool* pool, Plane<const uint8_t> levels, LevelRamp ramp, Plane<uint8_t> weights) {
    // `high` must be above `low`, or this divides by zero. Dividing first keeps the products below
    // within 255 << places, which fits an int. From 2 to 5 with 14 places, level 3 gets 170.
    const int perLevel = (1 << ramp.places) / (ramp.high - ramp.low) * 255;
    const int half = 1 << (ramp.places - 1);
    mapPixels(pool, weights, levels, [=](int level) {
        const int above = std::clamp(level, ramp.low, ramp.high) - ramp.low;
        return 255 - ((above * perLevel + half) >> ramp.places);
    });
}

LevelRamp sharpRamp(const LevelRange& range) {
    const int low = range.min < 4 ? 2 : range.min / 2;
    const float kernels =
        static_cast<float>(range.max - range.min) / static_cast<float>(std::max(range.count, 7));
    // For levels 6 to 106 and 50 kernels the ramp goes from 3 to 3 + (2 + 3) = 8. The lower bound
    // of 1 keeps `high` above `low` when the minimum is small.
    return {low, low + std::max(static_cast<int>(kernels + static_cast<float>(range.min - low)), 1), 15};
}

LevelRamp sharpRamp(const TwoPassTables& tables, int count) {
    const auto &first = tables.first.kernel, &second = tables.second.kernel;
    const auto indexOf = [&](const auto& table, int from, int value) {
        const int i =
            static_cast<int>(std::find(table.begin() + from, table.begin() + count, value) - table.begin());
        return i < count ? i : -1;
    };
    // The ramp starts at the first -1 of the second table and ends at the first 0 of the first
    // table from there on. Without a -1 it spans 0 to count - 1.
    int low = indexOf(second, 0, -1), high = count - 1;
    if (low < 0)
        low = 0;
    else if (const int found = indexOf(first, low, 0); found >= 0)
        high = found;
    // No 8-bit level exceeds 255, so this ramp gives each pixel the full weight.
    constexpr LevelRamp kAllSharp = {255, 256};
    return high > low ? LevelRamp{low, high} : kAllSharp;
}

}  // namespace tov
