/*
 * Checks the search for each pixel's cheapest disparity, and the confidence that goes with it,
 * against a plain search over random costs. Costs are listed from the highest disparity down, and
 * disparities come out in sixteenths. Two more tests settle the confidence for a negative cost and
 * the limit on the number of disparities.
 */
#include "engine/variants/wta_whole.h"

#include <algorithm>
#include <limits>

#include "engine/postproc/cost_fixture.h"
#include "engine/postproc/region_fixture.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;
constexpr int kMinDisp = -3;

template <class T>
void expectPlainWinners(const Region& region, int dispCount) {
    const test::RandomCosts<T> random(region, dispCount);
    const CostVolume<const T> costs = random;
    GuardedPlane<int16_t> disparity(region.width, region.height);
    GuardedPlane<uint16_t> confidence(region.width, region.height);
    test::Pool pool;
    ASSERT_EQ(wtaWhole<T>(pool, costs, disparity, confidence, region, kMinDisp), Status::ok);
    constexpr int64_t kMost = std::numeric_limits<T>::max();
    for (int y = 0; y < region.height; ++y) {
        for (int x = 0; x < region.width; ++x) {
            // Pixels outside the region get a code 16 disparities below the smallest, here -19 *
            // 16 = -304, and a confidence of 0.
            int expected = (kMinDisp - 16) * 16;
            int64_t sure = 0;
            if (region.span(y).contains(x)) {
                const T* const at = costs.at(x, y);
                int64_t best = kMost, second = kMost;
                int index = -1;
                for (int i = 0; i < dispCount; ++i) {
                    // Strictly smaller, so the first of several equal costs wins, which is the
                    // highest disparity.
                    if (at[i] < best) best = at[index = i];
                }
                for (int i = 0; i < dispCount; ++i) {
                    // The winner's direct neighbours don't count as rivals. With one or two
                    // disparities no rival is left, and second stays at the type's maximum.
                    if (i < index - 1 || i > index + 1) second = std::min<int64_t>(second, at[i]);
                }
                expected = (kMinDisp + dispCount - 1 - index) * 16;
                // The full 16384 is reached once the rival costs twice the best. Costs of 40 and
                // 50 give 16384 * 10 / 40 = 4096. A best cost of 0 gives no confidence, which also
                // avoids dividing by it.
                if (best > 0 && second > 0) sure = std::min<int64_t>(16384 * (second - best) / best, 16384);
            }
            ASSERT_EQ(disparity.plane().at(x, y), expected) << x << ", " << y;
            ASSERT_EQ(confidence.plane().at(x, y), sure) << x << ", " << y;
        }
    }
}

TEST(WtaWhole, PicksTheSmallestCostOfEveryPixel) {
    const test::Oval oval(67, 31);
    for (const Region& region : {Region{1, 1}, Region{33, 9}, oval.region}) {
        for (const int dispCount : {1, 2, 7, 64}) {
            expectPlainWinners<uint8_t>(region, dispCount);
            expectPlainWinners<int16_t>(region, dispCount);
            expectPlainWinners<uint32_t>(region, dispCount);
        }
    }
}

TEST(WtaWhole, IsNeverSureOfCostsBelowOne) {
    const int16_t costs[] = {5, 9, -7, 9, 9, 3};
    GuardedPlane<int16_t> disparity(1, 1);
    GuardedPlane<uint16_t> confidence(1, 1);
    ASSERT_EQ(wtaIntSpansS16MT(nullptr, {costs, 6}, disparity, confidence, {1, 1}, 0), Status::ok);
    // The smallest cost, -7, is entry 2 of 6, so the disparity is 6 - 1 - 2 = 3.
    EXPECT_EQ(disparity.plane().at(0, 0), 3 * 16);
    EXPECT_EQ(confidence.plane().at(0, 0), 0);
}

TEST(WtaWhole, RefusesMoreDisparitiesThanAreSearched) {
    constexpr int kMost = kMostDisparities;
    const std::vector<uint8_t> costs(kMost + 1, 1);
    GuardedPlane<int16_t> disparity(1, 1);
    GuardedPlane<uint16_t> confidence(1, 1);
    // Kept to show that a refused call leaves the plane untouched.
    const auto before = disparity.pixels();
    EXPECT_EQ(wtaIntSpansU8MT(nullptr, {costs.data(), kMost + 1}, disparity, confidence, {1, 1}, 0),
              Status::invalid);
    EXPECT_EQ(disparity.pixels(), before);
    EXPECT_EQ(wtaIntSpansU8MT(nullptr, {costs.data(), kMost}, disparity, confidence, {1, 1}, 0), Status::ok);
    // All costs are equal, so the first entry wins, and that is the highest disparity.
    EXPECT_EQ(disparity.plane().at(0, 0), (kMost - 1) * 16);
}

}  // namespace
}  // namespace tov
