/*
 * Checks the directional cost passes of semi-global matching against sums from a reference model.
 * Four passes, one per direction, each write their own volume, and the test adds these up, so an
 * error in one direction shows in the total. A second test runs the combined version, which sums
 * the directions and also picks disparities, under a larger cost scale. Both use regions given as
 * one column span per row, with a null pointer for whole rows.
 */
#include "engine/variants/plain_paths.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <numeric>
#include <vector>

#include "engine/stereo/path_costs.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::PathCosts;
constexpr int kWidth = PathCosts::kWidth, kHeight = PathCosts::kHeight;

template <class T>
using PathFunction = Status (*)(QcvParallelPool*, const PathInput&, const CostVolume<T>&);

template <class T>
void expectPathsThatAddUp(const PathFunction<T> (&paths)[4], const RowSpan* spans) {
    const CostScale scale = costScale(CostKind::census);
    const PathCosts c(spans, 16, scale);
    test::Pool workers;
    // Summed as int, so adding four volumes can't overflow the narrower cost type.
    std::vector<int> sums(c.costs.size());
    for (const PathFunction<T> path : paths) {
        std::vector<T> memory(c.costs.size());
        ASSERT_EQ(path(workers, {c.view, {c.guide.data(), kWidth, kHeight, kWidth}, c.region, scale},
                       {memory.data(), 16, c.view.pitch, c.view.rowCostOffsets, spans}),
                  Status::ok);
        // A path starts with the costs as they are.
        const int x = path == paths[1] ? kWidth - 1 : 0, y = path == paths[3] ? kHeight - 1 : 0;
        // Skipped with spans, because the corners then lie outside the region.
        EXPECT_TRUE(spans || std::equal(c.view.at(x, y), c.view.at(x, y) + 16, &memory[c.place(x, y)]));
        for (size_t i = 0; i < sums.size(); ++i) sums[i] += memory[i];
    }
    EXPECT_EQ(sums, c.expected);
}

TEST(PlainPaths, AddUp) {
    RowSpan notched[kHeight];
    for (int y = 0; y < kHeight; ++y) notched[y] = {3, kWidth - 2};
    // Rows 8 and 9 begin far to the right and reach two columns further than the others, so
    // vertical paths meet pixels whose neighbour above or below isn't in the region.
    notched[8] = notched[9] = {30, kWidth};
    expectPathsThatAddUp<uint8_t>(
        {sgmPathLeftToRightU8, sgmPathRightToLeftU8, sgmPathTopToBottomU8, sgmPathBottomToTopU8}, notched);
    expectPathsThatAddUp<int16_t>(
        {sgmPathLeftToRightS16, sgmPathRightToLeftS16, sgmPathTopToBottomS16, sgmPathBottomToTopS16},
        notched);
    expectPathsThatAddUp<uint8_t>({sgmFullPathLeftToRightU8, sgmFullPathRightToLeftU8,
                                   sgmFullPathTopToBottomU8, sgmFullPathBottomToTopU8},
                                  nullptr);
    expectPathsThatAddUp<int16_t>({sgmFullPathLeftToRightS16, sgmFullPathRightToLeftS16,
                                   sgmFullPathTopToBottomS16, sgmFullPathBottomToTopS16},
                                  nullptr);
    expectPathsThatAddUp<int16_t>({sgmBasicPathLeftToRightS16, sgmBasicPathRightToLeftS16,
                                   sgmBasicPathTopToBottomS16, sgmBasicPathBottomToTopS16},
                                  nullptr);
}

TEST(PlainPaths, HoldAnyCost) {
    RowSpan notched[kHeight];
    for (int y = 0; y < kHeight; ++y) notched[y] = {3, kWidth - 2};
    // An empty row cuts the vertical paths in two.
    notched[4] = {};
    notched[8] = notched[9] = {30, kWidth};
    const CostScale scale{200, 1500, 255};
    test::Pool workers;
    for (const RowSpan* spans :
         {static_cast<const RowSpan*>(nullptr), static_cast<const RowSpan*>(notched)}) {
        // 19 costs per pixel aren't a multiple of 8 or 16, so vector code has a rest to handle.
        const PathCosts c(spans, 19, scale);
        std::vector<int16_t> memory(c.costs.size());
        const CostVolume<int16_t> sums{memory.data(), 19, c.view.pitch, c.view.rowCostOffsets, spans};
        std::vector<int16_t> maps[3];
        for (auto& m : maps) m.resize(kWidth * kHeight);
        std::vector<uint16_t> uniqueness(kWidth * kHeight);
        std::vector<int16_t> same(kWidth);
        // An identity table, mapping each column to itself.
        std::iota(same.begin(), same.end(), int16_t{0});
        const auto plane = [](auto& v) {
            // The pitch is in bytes and serves both element types, which are two bytes wide.
            return Plane<std::remove_reference_t<decltype(v[0])>>{v.data(), kWidth, kHeight, 2 * kWidth};
        };
        ASSERT_EQ(sgmBasicAggregateWinnerMT(
                      workers, {c.view, {c.guide.data(), kWidth, kHeight, kWidth}, c.region, scale}, sums,
                      {plane(maps[0]), plane(maps[1]), plane(maps[2]), plane(uniqueness)}, 0, 1,
                      {same.data(), same.data(), kWidth}),
                  Status::ok);
        int confirmed = 0;
        for (int y = 0; y < kHeight; ++y) {
            for (int x = c.region.span(y).begin; x < c.region.span(y).end; ++x) {
                const int* const expected = &c.expected[c.place(x, y)];
                for (int i = 0; i < 19; ++i) ASSERT_EQ(int{sums.at(x, y)[i]}, expected[i]);
                const int at = y * kWidth + x;
                const auto best = static_cast<int>(std::min_element(expected, expected + 19) - expected);
                // Costs are stored with the largest disparity first, so index 0 means 18. If the
                // least cost is at index 13, d is 5, the map holds 16 * 5 = 80, and pixel x = 40
                // has its partner at column 35. With equal costs the first index, the larger
                // disparity, wins.
                const int d = 18 - best, partner = x - d;
                ASSERT_EQ(maps[0][at], 16 * d);
                // The partner is tested first, since a negative column would read from the row
                // before. The second map repeats the first just where the other view's disparity
                // there differs by at most 1.
                const bool agrees = partner >= 0 && std::abs(maps[2][at - d] / 16 - d) <= 1;
                ASSERT_EQ(maps[1][at] == maps[0][at], agrees) << x << ", " << y;
                confirmed += agrees;
            }
        }
        // Without a confirmed pixel the comparison above would say little.
        EXPECT_GT(confirmed, 0);
    }
}

}  // namespace
}  // namespace tov
