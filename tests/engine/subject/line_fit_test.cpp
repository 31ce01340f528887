/*
 * Checks that a line is fitted to the majority of points in spite of strays, and that the result
 * lies in the middle of the points that belong to it. side() is 0 for a point on the line.
 */
#include "engine/subject/line_fit.h"

#include <gtest/gtest.h>

#include <vector>

namespace tov {
namespace {

TEST(LineFit, PassesOverStrays) {
    std::vector<LinePoint> flat, steep;
    for (int i = 0; i < 40; ++i) {
        const float x = static_cast<float>(i);
        // Three of four points follow y = x / 2 + 3, the odd ones half a pixel lower. The rest are
        // strays.
        flat.push_back(i % 4 ? LinePoint{x, 2 * x / 4 + 3 - (i % 2) * 0.5f} : LinePoint{x, 60 - x});
        steep.push_back(i % 4 ? LinePoint{7, x} : LinePoint{x, 30});
    }
    Line line;
    ASSERT_TRUE(ransacLineFit(flat.data(), 40, line));
    EXPECT_NEAR(line.side(0, 3), 0, 0.7);
    EXPECT_NEAR(line.side(40, 23), 0, 0.7);
    ASSERT_TRUE(ransacLineFit(steep.data(), 40, line));
    // An upright line has no y for each x, so the fit must not depend on one.
    EXPECT_FLOAT_EQ(line.side(7, 500), 0);
    EXPECT_FALSE(ransacLineFit(steep.data(), 1, line));
}

TEST(LineFit, TakesThePixelsBesideASlope) {
    std::vector<LinePoint> points;  // on a line, and 0.8 above it
    for (int i = 0; i < 20; ++i) points.push_back({4.0f * i, 3.0f * i + i % 2});
    Line line;
    ASSERT_TRUE(ransacLineFit(points.data(), 20, line));
    // Both rows of points must count: a line through only one would be 0.4 off.
    EXPECT_NEAR(line.side(40, 30.5f), 0, 0.05);
}

}  // namespace
}  // namespace tov
