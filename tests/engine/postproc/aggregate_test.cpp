/*
 * Compares the averaging of matching costs over cross-shaped regions with a plain sum over the
 * same pixels. expectPlainMeans() runs both directions three ways, into a second volume, in place
 * with a pool and in place without one, and wants the same bytes from them before it checks them
 * against plainMean(). The remaining tests cover constant costs on large images, failing
 * allocations and a busy pool.
 */
#include "engine/postproc/aggregate.h"

#include "cost_fixture.h"
#include "region_fixture.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::ArmPlanes;
using test::Volume;

/// The mean over the region, pixel by pixel.
int plainMean(const CostVolume<const uint8_t>& costs, const CrossArms& arms, int x, int y, int index,
              bool vertical) {
    int sum = 0, count = 0;
    const auto add = [&](int u, int v) {
        sum += costs.at(u, v)[index];
        ++count;
    };
    // The region is built from arms of arms. Vertical first, each column u along the row of (x, y)
    // has up and down arms of its own, read at (u, y); the other order reads left and right arms
    // at (x, v), so the two can cover different pixels.
    if (vertical) {
        for (int u = x - arms.left.at(x, y); u <= x + arms.right.at(x, y); ++u) {
            for (int v = y - arms.up.at(u, y); v <= y + arms.down.at(u, y); ++v) add(u, v);
        }
    } else {
        for (int v = y - arms.up.at(x, y); v <= y + arms.down.at(x, y); ++v) {
            for (int u = x - arms.left.at(x, v); u <= x + arms.right.at(x, v); ++u) add(u, v);
        }
    }
    // Rounds halves up: a sum of 7 over 2 pixels gives (7 + 1) / 2 = 4. The count cannot be 0, as
    // (x, y) itself belongs to the region.
    return (sum + count / 2) / count;
}

void expectPlainMeans(const Region& region, int dispCount, int longestArm) {
    SCOPED_TRACE(testing::Message() << region.width << " x " << region.height << " x " << dispCount);
    ArmPlanes arms(region, longestArm);
    test::Pool pool;
    for (const bool vertical : {true, false}) {
        const auto aggregate = region.rowSpans ? (vertical ? crossAggregateVHSpans : crossAggregateHVSpans)
                                               : (vertical ? sgmPrepareMT2 : crossAggregateHV);
        // in, alone and inPlace are made with the same arguments, since they must start with equal
        // costs for the comparisons below to mean anything.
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
    expectPlainMeans({101, 31}, 6, 9);  // several threads, each in its own columns
    expectPlainMeans({90, 95}, 2, 60);  // regions beyond the reach of the reciprocal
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
            // The mean of 255s is 255 again, so a wrapped counter shows. With arms of 33 both ways
            // a column has 67 pixels: counts pass 65535 at the 979th column, sums of 17085 per
            // column at the fourth.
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
    test::failEachAllocation([&](auto fromHere) {
        Volume volume(region, 4, 1);
        const std::vector<uint8_t> before = volume.costs;
        // Allocations may fail only from here on; the volume and its copy have to exist.
        fromHere();
        const Status status = crossAggregateVH(pool, volume.view, volume.view, arms, region);
        // In place, a failure must come before the first write: the costs are as before exactly
        // when the status is not ok.
        EXPECT_EQ(volume.costs == before, status != Status::ok);
        return status;
    });
}

TEST(CrossAggregate, FinishesOnABusyPool) {
    const Region region{90, 40};
    ArmPlanes arms(region, 9);
    Volume volume(region, 13, 1), alone(region, 13, 1);
    test::BusyPool busy;
    ASSERT_EQ(crossAggregateVH(busy, volume.view, volume.view, arms, region), Status::ok);
    // Without a pool nothing depends on other threads, which makes this the result to match.
    ASSERT_EQ(crossAggregateVH(nullptr, alone.view, alone.view, arms, region), Status::ok);
    EXPECT_TRUE(volume.costs == alone.costs);
}

}  // namespace
}  // namespace tov
