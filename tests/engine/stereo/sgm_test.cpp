#include "engine/stereo/sgm.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <numeric>
#include <random>
#include <vector>

#include "engine/postproc/spans.h"
#include "engine/stereo/plain_paths.h"
#include "support/pools.h"

namespace tov {
namespace {

constexpr int kWidth = 70, kHeight = 14;

/// Random costs of a region, and the sums of their four paths in plain whole numbers.
struct Costs {
    Costs(const RowSpan* spans, int count, const CostScale& scale) : region{kWidth, kHeight, spans} {
        std::mt19937 random(static_cast<unsigned>(count));
        costs.resize(static_cast<size_t>(kWidth * kHeight * count));
        for (auto& c : costs) c = static_cast<uint8_t>(random() % static_cast<unsigned>(scale.maxCost + 1));
        for (auto& g : guide) g = static_cast<uint8_t>(random() % 30);
        if (spans) {
            offsets.resize(kHeight);
            packVolumeRows(kHeight, spans, count, offsets.data());
        }
        view = {costs.data(), count, ptrdiff_t{kWidth} * count, spans ? offsets.data() : nullptr, spans};
        expected.resize(costs.size());
        for (int x = 0; x < kWidth; ++x) {
            walk(x, 0, 0, 1, scale);
            walk(x, kHeight - 1, 0, -1, scale);
        }
        for (int y = 0; y < kHeight; ++y) {
            walk(0, y, 1, 0, scale);
            walk(kWidth - 1, y, -1, 0, scale);
        }
    }

    int64_t place(int x, int y) const { return view.at(x, y) - view.data; }

    /// A path that leaves the region goes on where it enters it again.
    void walk(int x, int y, int dx, int dy, const CostScale& scale) {
        const int count = view.dispCount;
        std::vector<int> before(static_cast<size_t>(count)), path = before;
        for (; x >= 0 && y >= 0 && x < kWidth && y < kHeight; x += dx, y += dy) {
            const Range span = region.span(y);
            if (!span.contains(x)) continue;
            const int px = span.contains(x - dx) ? x - dx : x, py = std::clamp(y - dy, 0, kHeight - 1);
            const int step = std::abs(guide[y * kWidth + x] - guide[py * kWidth + px]);
            const int more = scale.p2 - scale.p1;
            const int large = scale.p1 + (step < 3    ? more
                                          : step < 8  ? 3 * more / 4
                                          : step < 20 ? more / 2
                                                      : more / 4);
            const int least = *std::min_element(before.begin(), before.end());
            for (int i = 0; i < count; ++i) {
                int best = std::min(before[i], least + large);
                if (i > 0) best = std::min(best, before[i - 1] + scale.p1);
                if (i + 1 < count) best = std::min(best, before[i + 1] + scale.p1);
                path[i] = view.at(x, y)[i] + best - least;
                expected[place(x, y) + i] += path[i];
            }
            std::swap(before, path);
        }
    }

    Region region;
    std::vector<uint8_t> costs, guide = std::vector<uint8_t>(kWidth * kHeight);
    std::vector<int32_t> offsets;
    CostVolume<const uint8_t> view;
    std::vector<int> expected;
};

template <class Sum>
void expectPlainSums(const RowSpan* spans, int count, const CostScale& scale) {
    const Costs c(spans, count, scale);
    const SgmPaths paths(c.view, {c.guide.data(), kWidth, kHeight, kWidth}, c.region, scale);
    test::Pool workers;
    for (QcvParallelPool* pool :
         {static_cast<QcvParallelPool*>(nullptr), static_cast<QcvParallelPool*>(workers)}) {
        std::vector<Sum> memory(c.costs.size());
        const CostVolume<Sum> sums{memory.data(), count, c.view.pitch, c.view.rowCostOffsets, spans};
        std::atomic<int> rows{0};
        ASSERT_EQ(sgmAggregateCostsVariantMT2(pool, paths, kHeight, sums, [&](int) { ++rows; }), Status::ok);
        EXPECT_EQ(rows, kHeight);
        for (int y = 0; y < kHeight; ++y)
            for (int x = c.region.span(y).begin; x < c.region.span(y).end; ++x)
                for (int i = 0; i < count; ++i)
                    ASSERT_EQ(int{sums.at(x, y)[i]}, c.expected[c.place(x, y) + i])
                        << x << ", " << y << ": " << i;
    }
}

TEST(SemiGlobal, AddsFourPlainPaths) {
    // Columns leave this region and enter it again, below an empty row and beside a notch.
    RowSpan notched[kHeight];
    for (int y = 0; y < kHeight; ++y) notched[y] = {3, kWidth - 2};
    notched[4] = {};
    notched[8] = notched[9] = {30, kWidth};
    for (const RowSpan* spans : {static_cast<const RowSpan*>(nullptr), static_cast<const RowSpan*>(notched)})
        for (const int count : {1, 7, 16, 41, 128}) {
            SCOPED_TRACE(testing::Message() << count << (spans ? " in spans" : ""));
            expectPlainSums<uint8_t>(spans, count, costScale(CostKind::census));
            expectPlainSums<int16_t>(spans, count, costScale(CostKind::gradientCensus));
        }
}

template <class T>
using PathFunction = Status (*)(QcvParallelPool*, const PathInput&, const CostVolume<T>&);

template <class T>
void expectPathsThatAddUp(const PathFunction<T> (&paths)[4], const RowSpan* spans) {
    const CostScale scale = costScale(CostKind::census);
    const Costs c(spans, 16, scale);
    test::Pool workers;
    std::vector<int> sums(c.costs.size());
    for (const PathFunction<T> path : paths) {
        std::vector<T> memory(c.costs.size());
        ASSERT_EQ(path(workers, {c.view, {c.guide.data(), kWidth, kHeight, kWidth}, c.region, scale},
                       {memory.data(), 16, c.view.pitch, c.view.rowCostOffsets, spans}),
                  Status::ok);
        // A path starts with the costs as they are.
        const int x = path == paths[1] ? kWidth - 1 : 0, y = path == paths[3] ? kHeight - 1 : 0;
        EXPECT_TRUE(spans || std::equal(c.view.at(x, y), c.view.at(x, y) + 16, &memory[c.place(x, y)]));
        for (size_t i = 0; i < sums.size(); ++i) sums[i] += memory[i];
    }
    EXPECT_EQ(sums, c.expected);
}

TEST(SemiGlobal, SinglePathsAddUp) {
    RowSpan notched[kHeight];
    for (int y = 0; y < kHeight; ++y) notched[y] = {3, kWidth - 2};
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

TEST(SemiGlobal, WidePathsHoldAnyCost) {
    RowSpan notched[kHeight];
    for (int y = 0; y < kHeight; ++y) notched[y] = {3, kWidth - 2};
    notched[4] = {};
    notched[8] = notched[9] = {30, kWidth};
    const CostScale scale{200, 1500, 255};
    test::Pool workers;
    for (const RowSpan* spans :
         {static_cast<const RowSpan*>(nullptr), static_cast<const RowSpan*>(notched)}) {
        const Costs c(spans, 19, scale);
        std::vector<int16_t> memory(c.costs.size());
        const CostVolume<int16_t> sums{memory.data(), 19, c.view.pitch, c.view.rowCostOffsets, spans};
        std::vector<int16_t> maps[3];
        for (auto& m : maps) m.resize(kWidth * kHeight);
        std::vector<uint16_t> uniqueness(kWidth * kHeight);
        std::vector<int16_t> same(kWidth);
        std::iota(same.begin(), same.end(), int16_t{0});
        const auto plane = [](auto& v) {
            return Plane<std::remove_reference_t<decltype(v[0])>>{v.data(), kWidth, kHeight, 2 * kWidth};
        };
        ASSERT_EQ(sgmBasicAggregateWinnerMT(
                      workers, nullptr, {c.view, {c.guide.data(), kWidth, kHeight, kWidth}, c.region, scale},
                      sums, {plane(maps[0]), plane(maps[1]), plane(maps[2]), plane(uniqueness)}, 0, 1,
                      {same.data(), same.data(), kWidth}),
                  Status::ok);
        int confirmed = 0;
        for (int y = 0; y < kHeight; ++y) {
            for (int x = c.region.span(y).begin; x < c.region.span(y).end; ++x) {
                const int* const expected = &c.expected[c.place(x, y)];
                for (int i = 0; i < 19; ++i) ASSERT_EQ(int{sums.at(x, y)[i]}, expected[i]);
                const int at = y * kWidth + x;
                const auto best = static_cast<int>(std::min_element(expected, expected + 19) - expected);
                const int d = 18 - best, partner = x - d;
                ASSERT_EQ(maps[0][at], 16 * d);
                const bool agrees = partner >= 0 && std::abs(maps[2][at - d] / 16 - d) <= 1;
                ASSERT_EQ(maps[1][at] == maps[0][at], agrees) << x << ", " << y;
                confirmed += agrees;
            }
        }
        EXPECT_GT(confirmed, 0);
    }
}

}  // namespace
}  // namespace tov
