/*
 * Checks the tables that tell, for each output pixel of an area resize, which source samples it
 * covers and with what share. Columns are compared as whole entries, rows through weightOf, which
 * picks the weight for a sample index. One whole is 4096 for columns and 2048 for rows.
 */
#include "mat/area_tables.h"

#include <gtest/gtest.h>

#include <array>
#include <vector>

namespace tov {
namespace {

using Cover = std::array<uint32_t, 5>;  ///< first, last, and the three weights

// Turns the entries into arrays, which can be compared and printed by the test library.
std::vector<Cover> table(void (*make)(int, int, AreaCover*), int from, int to) {
    std::vector<AreaCover> covers(static_cast<size_t>(to));
    make(from, to, covers.data());
    std::vector<Cover> plain;
    for (const AreaCover& c : covers) {
        plain.push_back({static_cast<uint32_t>(c.first), static_cast<uint32_t>(c.last), c.firstWeight,
                         c.middleWeight, c.lastWeight});
    }
    return plain;
}

TEST(AreaTables, SharesOfWholeAndCutSamples) {
    const struct {
        int from, to;
        std::vector<Cover> columns;
    } cases[] = {
        {2, 2, {{0, 0, 4096, 4096, 0}, {1, 1, 4096, 4096, 0}}},
        {4, 2, {{0, 1, 2048, 2048, 2048}, {2, 3, 2048, 2048, 2048}}},
        {3, 2, {{0, 1, 2731, 2731, 1365}, {1, 2, 1365, 2731, 2731}}},
        {7, 3, {{0, 2, 1755, 1755, 585}, {2, 4, 1170, 1755, 1170}, {4, 6, 585, 1755, 1755}}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(table(areaColumnTable, c.from, c.to), c.columns) << c.from << " to " << c.to;

    // Shares of a thousandth and less are left out.
    const std::vector<Cover> close = table(areaColumnTable, 2001, 2000);
    // Pixel 1 spans 1.0005 to 2.001. The 0.001 of sample 2 is dropped without being shared out, so
    // the weight stays at 4092, below 4096.
    EXPECT_EQ(close[1], (Cover{1, 1, 4092, 4094, 0}));
    EXPECT_EQ(close[1999], (Cover{2000, 2000, 4094, 4094, 0}));
}

TEST(AreaTables, RowsWeighEverySampleTheyCover) {
    AreaCover rows[2];
    areaRowTable(3, 2, rows);
    EXPECT_EQ(rows[0].weightOf(0), 1365u);
    EXPECT_EQ(rows[0].weightOf(1), 683u);
    EXPECT_EQ(rows[1].weightOf(1), 683u);
    EXPECT_EQ(rows[1].weightOf(2), 1365u);
    areaRowTable(2, 2, rows);
    EXPECT_EQ(rows[1].first, rows[1].last);
    // Sample 1 is both first and last here and must get the whole weight.
    EXPECT_EQ(rows[1].weightOf(1), 2048u);
}

}  // namespace
}  // namespace tov
