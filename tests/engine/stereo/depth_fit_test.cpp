#include "engine/stereo/depth_fit.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace tov {
namespace {

constexpr MatSize kFrame{320, 240};
constexpr float kScale = 1600;

/// Half as large as the frame; steps from 40 to 80 in the middle, and has no depth in the lowest quarter.
struct Depth {
    std::vector<uint8_t> pixels = std::vector<uint8_t>(160 * 120);
    Depth() {
        for (int i = 0; i < 160 * 120; ++i) pixels[i] = i / 160 >= 90 ? 0 : i % 160 < 80 ? 40 : 80;
    }
    Plane<const uint8_t> plane() const { return {pixels.data(), 160, 120, 160}; }
};

PointMatch pointAt(float x, float y, float offset) {
    return {x, y, x - (x < 160 ? kScale / 40 : kScale / 80) - offset, y};
}

std::optional<float> fit(const std::vector<PointMatch>& points) {
    const Depth depth;
    std::optional<float> offset;
    EXPECT_EQ(depthPriorCalibrate(nullptr, depth.plane(), kFrame, kScale, points.data(),
                                  static_cast<int>(points.size()), offset),
              Status::ok);
    return offset;
}

TEST(DepthFit, MeasuresTheOffsetDespiteOutliers) {
    for (const float offset : {3.0f, -60.0f}) {  // with the second, all disparities are negative
        std::vector<PointMatch> points;
        for (int i = 0; i < 40; ++i)
            points.push_back(pointAt(i < 20 ? 20.0f + i : 260.0f + i, 10.0f + 4 * i, offset));
        ASSERT_TRUE(fit(points));
        EXPECT_NEAR(*fit(points), offset, 1e-3);

        points[5].x2 -= 90;  // one wrong match of 40
        EXPECT_NEAR(*fit(points), offset, 1e-3);
    }
}

TEST(DepthFit, NeedsMatchesWithADepth) {
    EXPECT_FALSE(fit({}));
    // Without depth, beside the step, and outside the frame, where the nearest pixel counts.
    const PointMatch bad[] = {pointAt(50, 200, 3), pointAt(155, 50, 3)};
    const PointMatch good = {-3.2f, 50.6f, -3.2f - 43, 50.6f};
    const struct {
        int good, bad;
        bool enough;
    } cases[] = {{5, 15, false}, {6, 14, true}, {9, 900, false}, {10, 900, true}};
    for (const auto& c : cases) {
        std::vector<PointMatch> points(c.good, good);
        for (int i = 0; i < c.bad; ++i) points.push_back(bad[i % 2]);
        EXPECT_EQ(fit(points).has_value(), c.enough) << c.good << " of " << c.good + c.bad;
    }
}

}  // namespace
}  // namespace tov
