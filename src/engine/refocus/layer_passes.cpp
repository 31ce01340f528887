#include "engine/refocus/layer_passes.h"

#include <algorithm>

#include "engine/mat/map_pixels.h"

namespace tov {

void diffThresholdMaskMT(QcvParallelPool* pool, Plane<const uint8_t> lowest, Plane<const uint8_t> levels,
                         const LevelRange& range, int topLevel, float step, Plane<uint8_t> jumps) {
    const float unit = std::max(static_cast<float>(range.count) * step * 0.03125f, step);
    const float sharp =
        static_cast<float>(std::max(static_cast<int>(static_cast<float>(topLevel) * 0.075f), range.min));
    const int jump = std::max(static_cast<int>(std::max(3 * unit + 0.5f, 0.5f * sharp)), 3);
    const int near = std::max(static_cast<int>(unit + sharp), 1);
    mapPixels(pool, jumps, lowest, levels, [=](uint8_t low, uint8_t level) {
        return static_cast<uint8_t>(low < near && level - low > jump ? 255 : 0);
    });
}

void maskZeroMT(QcvParallelPool* pool, Plane<const uint8_t> mask, Plane<uint8_t> map) {
    mapPixels(pool, map, mask, Plane<const uint8_t>(map),
              [](uint8_t m, uint8_t value) { return m ? uint8_t{0} : value; });
}

void levelWeightRampMT(QcvParallelPool* pool, Plane<const uint8_t> levels, const LevelRange& range,
                       Plane<uint8_t> weights) {
    const int offset = range.min < 4 ? 2 : range.min / 2;
    const float kernels =
        static_cast<float>(range.max - range.min) / static_cast<float>(std::max(range.count, 7));
    const int span = std::max(static_cast<int>(kernels + static_cast<float>(range.min - offset)), 1);
    const int perLevel = 32768 / span * 255;
    mapPixels(pool, weights, levels, [=](uint8_t level) {
        const int above = std::clamp(level - offset, 0, span);
        return static_cast<uint8_t>(255 - ((16384 + above * perLevel) >> 15));
    });
}

void tableWeightRampMT(QcvParallelPool* pool, Plane<const uint8_t> levels, const TwoPassTables& tables,
                       int count, Plane<uint8_t> weights) {
    const auto &first = tables.first.kernel, &second = tables.second.kernel;
    const auto indexOf = [&](const auto& table, int from, int value) {
        const int i =
            static_cast<int>(std::find(table.begin() + from, table.begin() + count, value) - table.begin());
        return i < count ? i : -1;
    };
    int low = indexOf(second, 0, -1), high = count - 1;
    if (low < 0)
        low = 0;
    else if (const int found = indexOf(first, low, 0); found >= 0)
        high = found;
    const int perLevel = high > low ? 16384 / (high - low) * 255 : 0;
    mapPixels(pool, weights, levels, [=](uint8_t level) {
        const int above = std::clamp<int>(level, low, high) - low;
        return static_cast<uint8_t>(255 - ((8192 + perLevel * above) >> 14));
    });
}

}  // namespace tov
