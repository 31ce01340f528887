/*
 * Runs the cost aggregation once as a whole and once in separate steps, and expects the same bytes
 * from both. Vertical first leads from 16-bit column prefixes to row means, horizontal first from
 * 32-bit row sums to column means. Both orders run with and without a pool. A second test lets
 * allocations fail in the three steps that report a status.
 */
#include "engine/variants/aggregate_steps.h"

#include "engine/postproc/aggregate.h"
#include "engine/postproc/cost_fixture.h"
#include "engine/postproc/region_fixture.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

/// A volume with the layout of another one.
template <class T>
struct Like {
    // Has to stand before view, whose initializer takes the address of this buffer.
    std::vector<T> data;
    CostVolume<T> view;

    // Row offsets and spans are borrowed from costs, which must outlive this object. Every buffer
    // starts with 7, so cells that neither way writes compare equal.
    explicit Like(const CostVolume<const uint8_t>& costs, const Region& region)
        : data(static_cast<size_t>(region.width * region.height * costs.dispCount), T{7}),
          view{data.data(), costs.dispCount, costs.pitch, costs.rowCostOffsets, costs.rowSpans} {}
    // A copied view would still point into the data of the other object.
    Like(const Like&) = delete;
};

TEST(AggregateSteps, GiveWhatTheWholeOperationGives) {
    const test::Oval oval(61, 47);
    test::Pool pool;
    for (const Region& region : {Region{1, 1}, Region{40, 300}, oval.region}) {
        // Row spans select the Spans form of each step below.
        const bool spans = region.rowSpans != nullptr;
        test::ArmPlanes arms(region, 33);
        const test::RandomCosts<uint8_t> random(region, 21);
        const CostVolume<const uint8_t> costs = random;
        for (QcvParallelPool* const p :
             {static_cast<QcvParallelPool*>(nullptr), static_cast<QcvParallelPool*>(pool)}) {
            Like<uint8_t> whole(costs, region), steps(costs, region);
            // A column of 300 8-bit costs can add up to 76500, so 16-bit prefixes may wrap around
            // in the tall region.
            Like<uint16_t> down(costs, region);
            Like<uint32_t> along(costs, region);

            ASSERT_EQ(crossAggregateVH(p, costs, whole.view, arms, region), Status::ok);
            (spans ? columnCostPrefixSpansMT : columnCostPrefixMT)(p, costs, down.view, region);
            const auto mean = spans ? crossMeanRowsSpans : crossMeanRows;
            ASSERT_EQ(mean(p, down.view, steps.view, arms, region), Status::ok);
            EXPECT_TRUE(steps.data == whole.data) << "vertical first, " << region.width;

            ASSERT_EQ(crossAggregateHV(p, costs, whole.view, arms, region), Status::ok);
            const auto sum = spans ? rowWindowSumsSpansMT : rowWindowSumsMT;
            ASSERT_EQ(sum(p, costs, along.view, arms, region), Status::ok);
            const auto columnMean = spans ? columnWindowMeanSpansMT : columnWindowMeanMT;
            ASSERT_EQ(columnMean(p, along.view, steps.view, arms, region), Status::ok);
            EXPECT_TRUE(steps.data == whole.data) << "horizontal first, " << region.width;
        }
    }
}

TEST(AggregateSteps, ReportMissingMemory) {
    const Region region{9, 8};
    test::ArmPlanes arms(region, 3);
    const test::RandomCosts<uint8_t> random(region, 4);
    Like<uint8_t> out(random, region);
    Like<uint16_t> down(random, region);
    Like<uint32_t> along(random, region);
    // Prepares the input of crossMeanRows before any allocation fails.
    columnCostPrefixMT(nullptr, random, down.view, region);
    test::failEachAllocation([&] { return crossMeanRows(nullptr, down.view, out.view, arms, region); });
    test::failEachAllocation([&] { return rowWindowSumsMT(nullptr, random, along.view, arms, region); });
    test::failEachAllocation([&] { return columnWindowMeanMT(nullptr, along.view, out.view, arms, region); });
}

}  // namespace
}  // namespace tov
