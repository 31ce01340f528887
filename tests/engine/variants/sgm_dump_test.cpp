/*
 * Runs the cost aggregation that can also write its sums to a text file. The 8-bit call is checked
 * against numbers worked out by hand, both in the output volume and in the file; the 16-bit call
 * is checked against the sums of the shared fixture and must leave no file. Spans limit which
 * pixels of a row have costs, and the packed offsets say where each row's costs begin.
 */
#include "engine/variants/sgm_dump.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <sstream>
#include <string>
#include <vector>

#include "engine/postproc/spans.h"
#include "engine/stereo/path_costs.h"
#include "support/pools.h"
#include "support/temp_folder.h"

namespace tov {
namespace {

// On a flat guide with costs that prefer one disparity, the path from the left adds nothing to the best one
// and at most P2 to the others; the file holds the same numbers.
TEST(SgmDump, WritesThePathFromTheLeft) {
    constexpr int kWidth = 9, kHeight = 3, kCount = 5;
    // A short row, an empty one and a full one; the empty row must still get its own line in the
    // file.
    const RowSpan spans[kHeight] = {{2, 6}, {}, {0, 9}};
    std::vector<int32_t> offsets(kHeight);
    const int64_t size = packVolumeRows(kHeight, spans, kCount, offsets.data());
    std::vector<uint8_t> costs(static_cast<size_t>(size)), guide(kWidth * kHeight, 80), sums(costs.size());
    // Disparity 3 costs 1 and the others 20. The pattern by i % kCount fits because each pixel's
    // costs start at a multiple of kCount.
    for (size_t i = 0; i < costs.size(); ++i) costs[i] = i % kCount == 3 ? 1 : 20;
    const Region region{kWidth, kHeight, spans};
    const CostVolume<const uint8_t> volume{costs.data(), kCount, 0, offsets.data(), spans};
    const CostVolume<uint8_t> out{sums.data(), kCount, 0, offsets.data(), spans};
    const PathInput in{volume, {guide.data(), kWidth, kHeight, kWidth}, region, {4, 12, 24}};
    const test::TempFolder folder;
    ASSERT_EQ(sgmAggregateDebugDump<uint8_t>(nullptr, in, out, folder.path().c_str()), Status::ok);

    // From the second pixel on, the path adds the cheapest way from the pixel before, less that
    // pixel's minimum of 1. Disparities 2 and 4 are one step from the best: 20 + (1 + 4) - 1 = 24.
    // Disparities 0 and 1 pay the larger penalty: 20 + (1 + 12) - 1 = 32.
    const int first[] = {20, 20, 20, 1, 20}, next[] = {32, 32, 24, 1, 24};
    std::ifstream file(folder.path() + "/a_aggcost_volume_true.txt");
    std::string line;
    int lines = 0;
    for (; std::getline(file, line); ++lines) {
        std::istringstream numbers(line);
        const Range span = region.span(lines);
        for (int x = span.begin; x < span.end; ++x) {
            for (int i = 0; i < kCount; ++i) {
                int written = -1;
                numbers >> written;
                // Each span starts a new path, so its first pixel keeps the plain costs.
                EXPECT_EQ(written, (x == span.begin ? first : next)[i]);
                EXPECT_EQ(written, out.at(x, lines)[i]);
            }
        }
        std::string rest;
        // Nothing may follow the last expected number.
        EXPECT_FALSE(numbers >> rest);
    }
    EXPECT_EQ(lines, kHeight);
    // A file that cannot be written does not make the aggregation fail.
    EXPECT_EQ(sgmAggregateDebugDump<uint8_t>(nullptr, in, out, "/no/such/folder"), Status::ok);
}

TEST(SgmDump, AddsAllPathsOfCostsBeyondEightBits) {
    constexpr int kWidth = test::PathCosts::kWidth, kHeight = test::PathCosts::kHeight, kCount = 8;
    const std::vector<RowSpan> spans(kHeight, {3, kWidth - 2});
    const CostScale scale{20, 100, 200};
    const test::PathCosts c(spans.data(), kCount, scale);
    const PathInput in{c.view, {c.guide.data(), kWidth, kHeight, kWidth}, c.region, scale};
    test::Pool workers;
    // The result must be the same with workers and without.
    for (QcvParallelPool* const pool : {static_cast<QcvParallelPool*>(workers), (QcvParallelPool*)nullptr}) {
        std::vector<int16_t> sums(c.costs.size());
        const test::TempFolder folder;
        ASSERT_EQ(
            sgmAggregateDebugDump<int16_t>(pool, in, {sums.data(), kCount, 0, c.offsets.data(), spans.data()},
                                           folder.path().c_str()),
            Status::ok);
        EXPECT_TRUE(std::equal(sums.begin(), sums.end(), c.expected.begin()));
        EXPECT_FALSE(std::ifstream(folder.path() + "/a_aggcost_volume_true.txt"));
    }
    EXPECT_EQ(sgmAggregateDebugDump<uint8_t>(workers, in, {}), Status::invalid);
}

}  // namespace
}  // namespace tov
