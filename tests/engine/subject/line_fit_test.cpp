#include "engine/subject/line_fit.h"

#include <gtest/gtest.h>

#include <vector>

namespace tov {
namespace {

TEST(LineFit, PassesOverStrays) {
    std::vector<LinePoint> flat, steep;
    for (int i = 0; i < 40; ++i) {
        const float x = static_cast<float>(i);
        flat.push_back(i % 4 ? LinePoint{x, 2 * x / 4 + 3 - (i % 2) * 0.5f} : LinePoint{x, 60 - x});
        steep.push_back(i % 4 ? LinePoint{7, x} : LinePoint{x, 30});
    }
    Line line;
    ASSERT_TRUE(ransacLineFit(flat.data(), 40, line));
    EXPECT_NEAR(line.side(0, 3), 0, 0.7);
    EXPECT_NEAR(line.side(40, 23), 0, 0.7);
    ASSERT_TRUE(ransacLineFit(steep.data(), 40, line));
    EXPECT_FLOAT_EQ(line.side(7, 500), 0);
    EXPECT_FALSE(ransacLineFit(steep.data(), 1, line));
}

}  // namespace
}  // namespace tov
