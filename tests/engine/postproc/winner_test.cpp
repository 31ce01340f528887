#include "engine/postproc/winner.h"

#include <gtest/gtest.h>

#include <vector>

namespace tov {
namespace {

TEST(Winner, IsComparedWithAllButItsNeighbours) {
    const struct {
        std::vector<int16_t> costs;
        int index, uniqueness, offset;
    } cases[] = {
        {{90, 80, 40, 41, 60, 70}, 2, 8192, -124},  // 60 against 40; the minimum lies between two
        {{40, 90, 40, 90, 90, 90}, 0, 0, 0},        // the first of two equals
        {{90, 90, 90, 90, 90, 10}, 5, 16384, 0},    // at most 1
        {{90, 90, 0, 90, 90, 90}, 2, 0, 0},         // a perfect cost
        {{50, 30, 10, 20, 50, 50}, 2, 16384, -64},  // slopes of 20 and 10
    };
    for (const auto& c : cases) {
        const auto count = static_cast<int>(c.costs.size());
        const Winner<int16_t> winner = pickWinner(c.costs.data(), count);
        EXPECT_EQ(winner.index, c.index);
        EXPECT_EQ(uniquenessQ14(winner), c.uniqueness);
        EXPECT_EQ(winnerOffset(c.costs.data(), count, c.index), c.offset);
    }
}

}  // namespace
}  // namespace tov
