#include "hdr/motion/match_levels.h"

#include <gtest/gtest.h>

#include <memory>

namespace tov {
namespace {

/// `share` thousandths of the pixels lie in the shadow, evenly between two levels, the others in the sun.
HdrHistogram halfInTheSun(int share, int from, int to, int sunFrom, int sunTo) {
    HdrHistogram h{};
    for (int i = 0; i < 1000; ++i) {
        const bool shadow = i < share;
        const int low = shadow ? from : sunFrom, high = shadow ? to : sunTo;
        const int at = shadow ? i : i - share, count = shadow ? share : 1000 - share;
        ++h[static_cast<size_t>(low + at * (high - low) / count)];
    }
    return h;
}

TEST(MatchLevels, HoldsInShadowsWhateverThereIsInTheSun) {
    const auto exposures = std::make_unique<ShotExposures>();
    exposures->evSmallestIndex = 1;
    // The shadow is half as bright in the reference. A hand that moved shows a little more or less of it.
    for (int share : {370, 398, 402, 430})
        for (int moved : {-4, 0, 4}) {
            exposures->frameHistograms[0][0] = halfInTheSun(share, 40, 80, 200, 250);
            exposures->frameHistograms[0][1] = halfInTheSun(share + moved, 80, 160, 245, 255);
            const HdrLevelTable table = matchLevels(*exposures, kBrightest);
            for (size_t level = 90; level < 150; level += 10)
                EXPECT_NEAR(table[level], level / 2.0, 4) << share << ' ' << moved << ' ' << level;
        }
}

}  // namespace
}  // namespace tov
