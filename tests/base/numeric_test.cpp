/*
 * Checks the edges of two number helpers: conversions that clamp to the target's range and a
 * division that accepts zero.
 */
#include "base/numeric.h"

#include <gtest/gtest.h>

#include <cmath>

namespace tov {
namespace {

// Without clamping, converting a value outside the target's range is undefined in C++. NaN has no
// nearest limit and becomes 0.
TEST(TruncSat, TruncatesAndSaturatesAsArmDoes) {
    const struct {
        double x;
        int32_t expected;
    } cases[] = {{1.9, 1},
                 {-1.9, -1},
                 {2147483647.0, 2147483647},
                 {2147483648.0, 2147483647},
                 {1e30, 2147483647},
                 {-2147483648.0, -2147483647 - 1},
                 {-1e30, -2147483647 - 1},
                 {NAN, 0}};
    for (const auto& c : cases) EXPECT_EQ(truncSat<int32_t>(c.x), c.expected) << c.x;
    // Just below 2^31 floats are 128 apart, so the next one up is 2147483648 and no longer fits.
    EXPECT_EQ(truncSat<int32_t>(2147483520.0f), 2147483520);  // the largest float below the limit
    EXPECT_EQ(truncSat<int32_t>(2147483648.0f), 2147483647);
    EXPECT_EQ(truncSat<uint8_t>(-0.5f), 0);
    EXPECT_EQ(truncSat<uint8_t>(255.5f), 255);
    EXPECT_EQ(truncSat<uint8_t>(INFINITY), 255);
    EXPECT_EQ(truncSat<uint32_t>(4294967295.0), 4294967295u);
    // The largest int64_t is about 9.22e18.
    EXPECT_EQ(truncSat<int64_t>(1e19), INT64_MAX);
}

TEST(Div0, GivesZeroForAZeroDivisor) {
    EXPECT_EQ(div0(7, 0), 0);
    // Integer division drops the fraction of -3.5 and gives -3, not -4.
    EXPECT_EQ(div0(-7, 2), -3);
}

}  // namespace
}  // namespace tov
