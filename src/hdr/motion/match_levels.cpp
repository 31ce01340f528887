#include "hdr/motion/match_levels.h"

#include <algorithm>
#include <numeric>

#include "hdr/align/deciles.h"

namespace tov {
namespace {

/// The level up to which so many pixels lie.
int levelAt(const HdrHistogram& lumas, int64_t pixels) {
    int64_t sum = 0;
    for (size_t level = 0; level < 255; ++level)
        if ((sum += lumas[level]) >= pixels) return static_cast<int>(level);
    return 255;
}

/// By deciles. In a scene half in the sun, one may end between sun and shadow, where hardly any pixel lies: a
/// few pixels that only one frame shows, or noise, put it at quite another level there, and all of the
/// shadow's brighter levels go astray. Slightly fewer pixels end in the shadow itself.
HdrLevelTable matchBrightest(const HdrHistogram& own, const HdrHistogram& reference, int pixels) {
    constexpr int kGap = 16;  // levels
    const int few = pixels / 100;
    const auto endsInGap = [&](const HdrHistogram& lumas, int64_t count) {
        return levelAt(lumas, count + few) - levelAt(lumas, count - few) > kGap;
    };
    Deciles from{}, to{};
    for (size_t k = 1; k < from.size(); ++k) {
        int64_t count = static_cast<int64_t>(k) * pixels / 10;
        if (endsInGap(own, count) || endsInGap(reference, count)) count -= few;
        from[k] = std::max(from[k - 1], levelAt(own, count));
        to[k] = std::max(to[k - 1], levelAt(reference, count));
    }
    HdrLevelTable table;
    matchDeciles(from, to, table.data());
    return table;
}

}  // namespace

HdrLevelTable matchLevels(const ShotExposures& exposures, HdrRole role) {
    const auto lumas = [&](HdrRole r) -> const HdrHistogram& {
        return exposures.frameHistograms[0][static_cast<size_t>(exposures.frameOf(r))];
    };
    const HdrHistogram& own = lumas(role);
    const int pixels = static_cast<int>(std::accumulate(own.begin(), own.end(), 0u));
    return (role == kDarkest ? matchBrightness : matchBrightest)(own, lumas(kReference), pixels);
}

}  // namespace tov
