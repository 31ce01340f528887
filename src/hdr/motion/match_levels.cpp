/*
 * Builds a table of levels from the luma histograms of a frame and the reference; the darkest
 * frame is matched by another method than the brightest.
 */
#include "hdr/motion/match_levels.h"

#include <numeric>

#include "tovalin/toolkit/hdr_tools.h"

namespace tov {

HdrLevelTable matchLevels(const ShotExposures& exposures, HdrRole role) {
    const auto lumas = [&](HdrRole r) -> const HdrHistogram& {
        return exposures.frameHistograms[0][static_cast<size_t>(exposures.frameOf(r))];
    };
    const HdrHistogram &own = lumas(role), &reference = lumas(kReference);
    // The histogram's sum gives the number of pixels, so no frame size is needed.
    const int pixels = static_cast<int>(std::accumulate(own.begin(), own.end(), 0u));
    if (role == kDarkest) return matchBrightness(own, reference, pixels);
    HdrLevelTable table;
    KME_GetMatchTableY(table.data(), own.data(), reference.data(), pixels, 0, 0);
    return table;
}

}  // namespace tov
