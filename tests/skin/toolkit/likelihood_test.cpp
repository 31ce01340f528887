/*
 * Checks the skin likelihood table with a few known colours, then as a whole by how many entries
 * are 0 or 255.
 */
#include "skin/toolkit/likelihood.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace tov {
namespace {

TEST(SkinLikelihood, TellsSkinFromOtherColours) {
    const uint8_t* const table = kseSkinLikelihoodTable();
    EXPECT_EQ(skinAt(table, 128, 110, 150), 255);
    EXPECT_EQ(skinAt(table, 128, 100, 160), 255);
    EXPECT_EQ(skinAt(table, 128, 128, 128), 12);  // gray
    EXPECT_EQ(skinAt(table, 100, 200, 100), 0);   // blue
    EXPECT_EQ(skinAt(table, 150, 50, 30), 0);     // green
    // Counts over the full 2^18 entries, so that a shift of the whole table shows even where the
    // single colours still pass.
    const auto none = std::count(table, table + (1 << 18), 0),
               sure = std::count(table, table + (1 << 18), 255);
    EXPECT_NEAR(static_cast<double>(none) / (1 << 18), 0.83, 0.02);
    EXPECT_NEAR(static_cast<double>(sure) / (1 << 18), 0.067, 0.003);
}

}  // namespace
}  // namespace tov
