/*
 * Checks the step that smooths a cost volume and then picks a disparity for each pixel, with its
 * uniqueness and the right view's disparity. Single pixels with costs set by hand fix the rounding
 * and the uniqueness limit. Whole regions, with and without row spans, are compared with the
 * smoothing passes and the right-view search run one by one. The last test makes allocations fail
 * and expects the outputs to stay as they were. The volume is passed as both source and target, so
 * it holds the smoothed costs after a successful call.
 */
#include "engine/postproc/wta.h"

#include <algorithm>
#include <numeric>

#include "cost_fixture.h"
#include "engine/postproc/aggregate.h"
#include "engine/postproc/left_right.h"
#include "region_fixture.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::ArmPlanes;
using test::Volume;

struct WinnerPlanes {
    test::GuardedPlane<int16_t> disparity, copy, right;
    test::GuardedPlane<uint16_t> uniqueness;
    explicit WinnerPlanes(const Region& r)
        : disparity(r.width, r.height, 1),
          copy(r.width, r.height, 2),
          right(r.width, r.height, 3),
          uniqueness(r.width, r.height, 4) {}
    // Lets the object itself be passed where the functions under test expect Winners.
    operator Winners() { return {disparity, copy, right, uniqueness}; }
};

// The numbers 0 to n - 1: tables that map each position to itself, so that no lookup moves a pixel
// here.
std::vector<int16_t> counting(int n) {
    std::vector<int16_t> all(static_cast<size_t>(n));
    std::iota(all.begin(), all.end(), int16_t{0});
    return all;
}

TEST(Wta, FindsTheDisparityBetweenTwoWholeOnes) {
    constexpr int kMinDisp = -3, kCount = 20;
    const struct {
        size_t first;  // index of the first of these costs; all others are 100
        std::vector<int> costs;
        // In sixteenths of a pixel. Disparity falls as the index rises: index i stands for -3 + 19
        // - i, so a minimum that leans towards the lower index adds to the result, as 50, 40, 60
        // does with 8 * 16 + 4.
        int disparity16;
        bool unique;
    } cases[] = {
        {7, {60, 40, 60}, 8 * 16, true},      // index 8 is disparity -3 + 19 - 8
        {7, {40, 40, 60}, 9 * 16 - 8, true},  // halfway between two equals
        {7, {50, 40, 60}, 8 * 16 + 4, true},  // slopes of 10 and 20: a quarter pixel
        {7, {60, 0, 60}, 8 * 16, false},      // a perfect cost is suspicious
        {7, {97, 93, 97}, 8 * 16, false},     // 100 isn't above 93 + 8 %
        {7, {97, 92, 97}, 8 * 16, true},      // but above 92 + 8 %
        {0, {40, 60}, 16 * 16, true},         // the ends of the range have one neighbour
        {18, {60, 40}, -3 * 16, true},       {0, {100}, 16 * 16, false},  // all alike
    };
    for (const auto& c : cases) {
        const Region region{1, 1};
        ArmPlanes arms(region, 0);
        // One pixel alone has no neighbours to be averaged with, so the costs written here are the
        // ones that decide.
        Volume volume(region, kCount, 1);
        std::fill(volume.costs.begin(), volume.costs.end(), uint8_t{100});
        std::copy(c.costs.begin(), c.costs.end(), volume.costs.begin() + static_cast<ptrdiff_t>(c.first));
        WinnerPlanes winners(region);
        const std::vector<int16_t> same = counting(1);
        ASSERT_EQ(wtaSubpixelMT(nullptr, volume.view, volume.view, arms, winners, region, kMinDisp,
                                {same.data(), same.data(), 1}),
                  Status::ok);
        const std::string name = testing::PrintToString(c.costs);
        EXPECT_EQ(winners.disparity.plane().at(0, 0), c.disparity16) << name;
        EXPECT_EQ(winners.copy.plane().at(0, 0), c.disparity16) << name;
        EXPECT_EQ(winners.uniqueness.plane().at(0, 0), c.unique ? 16384 : 0) << name;
    }
}

TEST(Wta, DecidesByCostsSmoothedInBothOrders) {
    const test::Oval oval(50, 40);
    for (const Region& region : {Region{50, 40}, oval.region}) {
        constexpr int kMinDisp = 2, kCount = 24;
        ArmPlanes arms(region, 7);
        // Both volumes are made from the same arguments and start out equal; comparing them after
        // the call rests on that.
        Volume smoothed(region, kCount, 1), volume(region, kCount, 1);
        // The horizontal-first pass runs before the vertical-first one, both in place. The call
        // under test has to leave exactly these costs in its own volume.
        ASSERT_EQ(crossAggregateHV(nullptr, smoothed.view, smoothed.view, arms, region), Status::ok);
        ASSERT_EQ(crossAggregateVH(nullptr, smoothed.view, smoothed.view, arms, region), Status::ok);
        WinnerPlanes winners(region);
        const std::vector<int16_t> same = counting(region.width);
        test::Pool pool;
        const auto decide = region.rowSpans ? wtaSubpixelSpansMT : wtaSubpixelMT;
        ASSERT_EQ(decide(pool, volume.view, volume.view, arms, winners, region, kMinDisp,
                         {same.data(), same.data(), region.width}),
                  Status::ok);
        EXPECT_TRUE(volume.costs == smoothed.costs);
        test::GuardedPlane<int16_t> right(region.width, region.height);
        ASSERT_EQ(rightDisparityMT<uint8_t>(nullptr, smoothed.view, right, region, kMinDisp,
                                            {same.data(), same.data(), region.width}),
                  Status::ok);
        EXPECT_EQ(winners.right.pixels(), right.pixels());
        for (int y = 0; y < region.height; ++y) {
            for (int x = 0; x < region.width; ++x) {
                const int disparity = winners.disparity.plane().at(x, y);
                if (!region.span(y).contains(x)) {
                    // Pixels outside a row's span get a marker 16 whole disparities below the
                    // smallest one, here (2 - 16) * 16 = -224, and no uniqueness.
                    ASSERT_EQ(disparity, (kMinDisp - 16) * 16);
                    ASSERT_EQ(winners.uniqueness.plane().at(x, y), 0);
                    continue;
                }
                // The rounded means can't tell apart what the sums do, but the winner has the smallest.
                const uint8_t* const costs = smoothed.view.at(x, y);
                // Adding 8 rounds to the nearest whole disparity, and a half goes up, to the lower
                // index. A winner at index 17 (disparity 8) with half a pixel added has 136, which
                // gives (136 + 8) / 16 = 9 and index 16. That's why the next index may hold the
                // smallest cost too.
                const int index = kMinDisp + kCount - 1 - (disparity + 8) / 16;
                const int best = *std::min_element(costs, costs + kCount);
                ASSERT_TRUE(costs[index] == best || costs[std::min(index + 1, kCount - 1)] == best)
                    << x << ", " << y;
            }
        }
    }
}

TEST(Wta, WritesNothingWithoutMemory) {
    const Region region{20, 20};
    ArmPlanes arms(region, 5);
    const std::vector<int16_t> same = counting(region.width);
    test::failEachAllocation([&](auto fromHere) {
        Volume volume(region, 4, 1);
        WinnerPlanes winners(region);
        // The snapshots are taken before fromHere(), while the planes still hold their first
        // contents.
        const std::vector<uint8_t> before = volume.costs;
        const std::vector<int16_t> disparities = winners.disparity.pixels();
        fromHere();
        const Status status = wtaSubpixelMT(nullptr, volume.view, volume.view, arms, winners, region, 0,
                                            {same.data(), same.data(), region.width});
        // This works in both directions: a failure must leave the costs untouched, and a success
        // must have changed them.
        EXPECT_EQ(volume.costs == before, status != Status::ok);
        EXPECT_EQ(winners.disparity.pixels() == disparities, status != Status::ok);
        return status;
    });
}

}  // namespace
}  // namespace tov
