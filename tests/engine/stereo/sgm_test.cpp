/*
 * Checks the sums of sgmForSummedRows against those that PathCosts adds up in plain loops. The
 * test goes through regions with and without spans, disparity counts, numbers of parts and two
 * cost scales. For each, expectPlainSums builds the costs and one SgmPaths, then runs it without
 * and with a pool. The rows are compared inside the callback, while their sums are at hand.
 */
#include "engine/stereo/sgm.h"

#include <gtest/gtest.h>

#include <atomic>
#include <vector>

#include "engine/postproc/spans.h"
#include "path_costs.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::PathCosts;
constexpr int kWidth = PathCosts::kWidth, kHeight = PathCosts::kHeight;

template <class Sum>
void expectPlainSums(const RowSpan* spans, int count, const CostScale& scale, int parts) {
    const PathCosts c(spans, count, scale);
    SgmPaths paths(c.view, {c.guide.data(), kWidth, kHeight, kWidth}, c.region, scale);
    test::Pool workers;
    // Both runs share one SgmPaths, so the first must leave it fit for the second.
    for (QcvParallelPool* pool :
         {static_cast<QcvParallelPool*>(nullptr), static_cast<QcvParallelPool*>(workers)}) {
        // Without spans there is room only for the rows of the largest part: 3 parts of 14 rows
        // need (14 + 2) / 3 = 5. Hence compare reads the sums it is handed, not all.
        const size_t room = spans ? c.costs.size() : (kHeight + parts - 1) / parts * c.view.pitch;
        std::vector<Sum> memory(room);
        const CostVolume<Sum> all{memory.data(), count, c.view.pitch, c.view.rowCostOffsets, spans};
        // Atomic, because workers may call compare at the same time. The expected sums are int, so
        // a sum that wrapped in Sum counts as wrong.
        std::atomic<int> rows{0}, wrong{0};
        const auto compare = [&](int y, const CostVolume<Sum>& sums) {
            ++rows;
            for (int x = c.region.span(y).begin; x < c.region.span(y).end; ++x)
                for (int i = 0; i < count; ++i) wrong += sums.at(x, y)[i] != c.expected[c.place(x, y) + i];
        };
        ASSERT_EQ(sgmForSummedRows(pool, paths, parts, all, compare), Status::ok);
        // Without this, a run that never called compare would pass with no wrong sums. The empty
        // row counts too.
        EXPECT_EQ(rows, kHeight);
        EXPECT_EQ(wrong, 0);
    }
}

TEST(SemiGlobal, AddsFourPlainPaths) {
    // Columns leave this region and enter it again, below an empty row and beside a notch.
    RowSpan notched[kHeight];
    // Ends are exclusive. Columns 3 to 29 leave at row 8 and return at row 10, while columns 68
    // and 69 exist only in rows 8 and 9.
    for (int y = 0; y < kHeight; ++y) notched[y] = {3, kWidth - 2};
    notched[4] = {};
    notched[8] = notched[9] = {30, kWidth};
    for (const RowSpan* spans : {static_cast<const RowSpan*>(nullptr), static_cast<const RowSpan*>(notched)})
        for (const int count : {1, 7, 16, 41, 128})
            for (const int parts : {1, 3, kHeight}) {
                SCOPED_TRACE(testing::Message() << count << (spans ? " in spans, " : ", ") << parts);
                expectPlainSums<uint8_t>(spans, count, costScale(CostKind::census), parts);
                expectPlainSums<int16_t>(spans, count, costScale(CostKind::gradientCensus), parts);
            }
}

}  // namespace
}  // namespace tov
