/*
 * Rows of levels go through the removal of sparse levels, and the outcome is read from the levels,
 * the second map and the weights. Few pixels that are nearer than the rest are cleared to 0 and
 * get weight 1; far ones stay. A helper runs the call on one row and checks that the second map
 * and the weights agree.
 */
#include "engine/subject/sparse_levels.h"

#include <gtest/gtest.h>

#include <vector>

namespace tov {
namespace {

/// The levels that are left of a row of pixels.
std::vector<uint8_t> clean(std::vector<uint8_t> levels, std::vector<uint32_t>& weights) {
    weights.assign(levels.size(), 4096);
    const int width = static_cast<int>(levels.size());
    std::vector<uint8_t> second(levels.size(), 7);
    removeSparseLevels({levels.data(), width, 1, width}, {second.data(), width, 1, width},
                       {weights.data(), width, 1, width * ptrdiff_t{4}}, 64);
    for (size_t i = 0; i < levels.size(); ++i) EXPECT_EQ(second[i] == 0, weights[i] == 1);
    return levels;
}

TEST(SparseLevels, GoWhenTheyAreNearerThanTheRest) {
    // Of 1000 pixels, 978 keep level 200. The nine at 20 make 0.9 % and go. Levels 100 and 101
    // have 0.5 % each and stay because they are counted together.
    std::vector<uint8_t> levels(1000, 200);
    levels[0] = 250;  // far strays stay
    for (int i = 1; i < 10; ++i) levels[i] = 20;
    for (int i = 10; i < 20; ++i) levels[i] = i % 2 ? 100 : 101;  // 1 % together
    levels[20] = 97;                                              // within a matching level of them
    // Five levels from 100 and so on its own, while 97, three away, is kept with that group.
    levels[21] = 95;
    std::vector<uint32_t> weights;
    const std::vector<uint8_t> left = clean(levels, weights);
    for (const int i : {1, 9, 21}) {
        EXPECT_EQ(left[i], 0) << i;
        EXPECT_EQ(weights[i], 1u) << i;
    }
    for (const int i : {0, 10, 11, 20, 500}) {
        EXPECT_EQ(left[i], levels[i]) << i;
        EXPECT_EQ(weights[i], 4096u) << i;
    }
}

TEST(SparseLevels, StayWhenThereIsNothingElse) {
    std::vector<uint8_t> levels;
    // The levels 1, 3, 5 up to 253 get 10 pixels each, 0.8 % of the row, so no single one reaches
    // 1 %, and still nothing may be removed.
    for (int i = 0; i < 1270; ++i) levels.push_back(static_cast<uint8_t>(1 + 2 * (i % 127)));
    std::vector<uint32_t> weights;
    EXPECT_EQ(clean(levels, weights), levels);
    // A row without any level must keep its weights too: clean() would report a weight of 1 beside
    // a second map that still holds 7.
    EXPECT_EQ(clean(std::vector<uint8_t>(50), weights), std::vector<uint8_t>(50));
}

}  // namespace
}  // namespace tov
