/*
 * Checks that the 5 by 5 median leaves out what lies beyond the map's edges, on levels that equal
 * their own index.
 */
#include "engine/blur_strength.h"

#include <gtest/gtest.h>

#include <numeric>

namespace tov {
namespace {

TEST(MedianDepth, CountsWhatLiesInTheMap) {
    uint8_t levels[7 * 6];
    std::iota(std::begin(levels), std::end(levels), uint8_t{0});
    // At (0, 0) nine values remain, 0 1 2 7 8 9 14 15 16, with 8 in the middle. An even count
    // takes the mean of the middle two, rounded up: (2 + 7 + 1) / 2 = 5.
    const struct {
        int width, height, x, y, median;
    } cases[] = {
        {7, 6, 3, 3, 24}, {7, 6, 0, 0, 8}, {7, 6, 6, 5, 33}, {3, 2, 1, 0, 5},  // between 2 and 7
        {0, 0, 0, 0, 0},
    };
    for (const auto& c : cases)
        EXPECT_EQ(medianDepth5x5({levels, c.width, c.height, 7}, c.x, c.y), c.median) << c.x << ", " << c.y;
}

}  // namespace
}  // namespace tov
