#include "engine/postproc/aggregate.h"

#include <numeric>

#include "engine/postproc/spans.h"
#include "region_fixture.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::ArmPlanes;

/// Random costs of a region, in the layout that it asks for.
struct Volume {
    std::vector<int32_t> offsets;
    std::vector<uint8_t> costs;
    CostVolume<uint8_t> view;

    Volume(const Region& region, int dispCount, unsigned seed) : offsets(static_cast<size_t>(region.height)) {
        int64_t size = int64_t{region.width} * region.height * dispCount;
        if (region.rowSpans) size = packVolumeRows(region.height, region.rowSpans, dispCount, offsets.data());
        std::mt19937 random(seed);
        costs.resize(static_cast<size_t>(size));
        for (uint8_t& c : costs) c = static_cast<uint8_t>(random() >> 8);
        view = {costs.data(), dispCount, ptrdiff_t{region.width} * dispCount,
                region.rowSpans ? offsets.data() : nullptr, region.rowSpans};
    }
    Volume(const Volume&) = delete;
};

/// The mean over the region, pixel by pixel.
int plainMean(const CostVolume<const uint8_t>& costs, const CrossArms& arms, int x, int y, int index,
              bool vertical) {
    int sum = 0, count = 0;
    const auto add = [&](int u, int v) {
        sum += costs.at(u, v)[index];
        ++count;
    };
    if (vertical) {
        for (int u = x - arms.left.at(x, y); u <= x + arms.right.at(x, y); ++u) {
            for (int v = y - arms.up.at(u, y); v <= y + arms.down.at(u, y); ++v) add(u, v);
        }
    } else {
        for (int v = y - arms.up.at(x, y); v <= y + arms.down.at(x, y); ++v) {
            for (int u = x - arms.left.at(x, v); u <= x + arms.right.at(x, v); ++u) add(u, v);
        }
    }
    return (sum + count / 2) / count;
}

void expectPlainMeans(const Region& region, int dispCount, int longestArm) {
    SCOPED_TRACE(testing::Message() << region.width << " x " << region.height << " x " << dispCount);
    ArmPlanes arms(region, longestArm);
    test::Pool pool;
    for (const bool vertical : {true, false}) {
        const auto aggregate = region.rowSpans ? (vertical ? crossAggregateVHSpans : crossAggregateHVSpans)
                                               : (vertical ? sgmPrepareMT2 : crossAggregateHV);
        const Volume in(region, dispCount, 1);
        Volume out(region, dispCount, 2), alone(region, dispCount, 1);
        ASSERT_EQ(aggregate(pool, in.view, out.view, arms, region), Status::ok);
        ASSERT_EQ(aggregate(nullptr, alone.view, alone.view, arms, region), Status::ok);
        EXPECT_TRUE(alone.costs == out.costs) << "in place, without a pool";
        Volume inPlace(region, dispCount, 1);
        ASSERT_EQ(aggregate(pool, inPlace.view, inPlace.view, arms, region), Status::ok);
        EXPECT_TRUE(inPlace.costs == out.costs) << "in place";
        for (int y = 0; y < region.height; ++y) {
            for (int x = region.span(y).begin; x < region.span(y).end; ++x) {
                for (int i = 0; i < dispCount; ++i) {
                    ASSERT_EQ(out.view.at(x, y)[i], plainMean(in.view, arms, x, y, i, vertical))
                        << (vertical ? "vertical first, " : "horizontal first, ") << x << ", " << y << ", "
                        << i;
                }
            }
        }
    }
}

TEST(CrossAggregate, IsTheRoundedMeanOverTheRegion) {
    expectPlainMeans({1, 1}, 1, 33);
    expectPlainMeans({40, 70}, 5, 12);
    expectPlainMeans({37, 90}, 16, 33);
    expectPlainMeans({23, 31}, 130, 6);  // two whole blocks of indices and a rest
    expectPlainMeans({90, 95}, 2, 60);   // regions beyond the reach of the reciprocal
}

TEST(CrossAggregate, WorksOnPackedVolumes) {
    const test::Oval oval(61, 84);
    expectPlainMeans(oval.region, 7, 33);
    const test::Oval flat(90, 13);
    expectPlainMeans(flat.region, 70, 9);
}

// Running counts of 33-pixel arms pass 65535 before column 1000, running sums of costs all the time.
TEST(CrossAggregate, KeepsConstantCostsOnWideAndTallImages) {
    for (const Region region : {Region{1100, 70}, Region{70, 1100}}) {
        ArmPlanes arms(region, 33, false);
        for (const auto aggregate : {crossAggregateVH, crossAggregateHV}) {
            Volume volume(region, 2, 1);
            std::fill(volume.costs.begin(), volume.costs.end(), uint8_t{255});
            ASSERT_EQ(aggregate(nullptr, volume.view, volume.view, arms, region), Status::ok);
            EXPECT_TRUE(
                std::all_of(volume.costs.begin(), volume.costs.end(), [](int c) { return c == 255; }));
        }
    }
}

TEST(CrossAggregate, ChangesNothingWithoutMemory) {
    const Region region{20, 20};
    ArmPlanes arms(region, 5);
    test::Pool pool;
    const int allocations = test::failEachAllocation([&](auto fromHere) {
        Volume volume(region, 4, 1);
        const std::vector<uint8_t> before = volume.costs;
        fromHere();
        const Status status = crossAggregateVH(pool, volume.view, volume.view, arms, region);
        EXPECT_EQ(volume.costs == before, status != Status::ok);
        return status;
    });
    EXPECT_GE(allocations, 2);
}

TEST(CrossAggregate, FinishesOnABusyPool) {
    const Region region{30, 40};
    ArmPlanes arms(region, 9);
    Volume volume(region, 130, 1), alone(region, 130, 1);
    test::BusyPool busy;
    ASSERT_EQ(crossAggregateVH(busy, volume.view, volume.view, arms, region), Status::ok);
    ASSERT_EQ(crossAggregateVH(nullptr, alone.view, alone.view, arms, region), Status::ok);
    EXPECT_TRUE(volume.costs == alone.costs);
}

struct WinnerPlanes {
    test::GuardedPlane<int16_t> disparity, copy, right;
    test::GuardedPlane<uint16_t> uniqueness;
    explicit WinnerPlanes(const Region& r)
        : disparity(r.width, r.height, 1),
          copy(r.width, r.height, 2),
          right(r.width, r.height, 3),
          uniqueness(r.width, r.height, 4) {}
    operator Winners() { return {disparity, copy, right, uniqueness}; }
};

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
        Volume smoothed(region, kCount, 1), volume(region, kCount, 1);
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
        for (int y = 0; y < region.height; ++y) {
            for (int x = 0; x < region.width; ++x) {
                const int disparity = winners.disparity.plane().at(x, y);
                if (!region.span(y).contains(x)) {
                    ASSERT_EQ(disparity, (kMinDisp - 16) * 16);
                    ASSERT_EQ(winners.uniqueness.plane().at(x, y), 0);
                    continue;
                }
                // The rounded means can't tell apart what the sums do, but the winner has the smallest.
                const uint8_t* const costs = smoothed.view.at(x, y);
                const int index = kMinDisp + kCount - 1 - (disparity + 8) / 16;
                const int best = *std::min_element(costs, costs + kCount);
                ASSERT_TRUE(costs[index] == best || costs[std::min(index + 1, kCount - 1)] == best)
                    << x << ", " << y;
            }
        }
    }
}

}  // namespace
}  // namespace tov
