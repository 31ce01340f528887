/*
 * Checks a stereo matcher that gives each pixel a slanted disparity plane, first as a whole and
 * then by its steps. The whole run must recover a known shift in both views. The step tests work
 * on view objects, which tie an image to its disparity map and a search direction, -1 for the left
 * and 1 for the right. Such a view has to be prepared before planes or costs are set up in it.
 */
#include "engine/variants/patch_match.h"

#include <cmath>
#include <random>
#include <vector>

#include "support/fail.h"
#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::GuardedPlane;

constexpr int kWidth = 301, kHeight = 151;

// Random texture 7 columns apart. Planes are only handed on, never refined, so some pixels keep a slanted
// one; without handing them on, less than a fifth would be right.
TEST(PatchMatch, FindsAPlaneInBothViews) {
    // The fixed seed gives the same texture on each run.
    std::mt19937 random(3);
    std::vector<uint8_t> texture((kWidth + 7) * kHeight);
    for (uint8_t& t : texture) t = static_cast<uint8_t>(random());
    GuardedPlane<uint8_t> left(kWidth, kHeight), right(kWidth, kHeight), d1(kWidth, kHeight, 2),
        d2(kWidth, kHeight, 3);
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) {
            left.plane().at(x, y) = texture[static_cast<size_t>(y * (kWidth + 7) + x)];
            // Right column x shows what left column x + 7 shows, so the disparity is 7 in both
            // views.
            right.plane().at(x, y) = texture[static_cast<size_t>(y * (kWidth + 7) + x + 7)];
        }
    }
    ASSERT_EQ(patchMatchStereo(left, right, 16, d1, d2), Status::ok);
    int right1 = 0, right2 = 0, all = 0;
    for (int y = 3; y < kHeight - 3; ++y) {
        // Borders are left out, and a disparity one off still counts as right.
        for (int x = 12; x < kWidth - 12; ++x, ++all) {
            right1 += std::abs(d1.plane().at(x, y) - 7) <= 1;
            right2 += std::abs(d2.plane().at(x, y) - 7) <= 1;
        }
    }
    EXPECT_GT(right1, all * 75 / 100);
    EXPECT_GT(right2, all * 75 / 100);
}

TEST(PatchMatch, WindowCostFollowsTheFormula) {
    GuardedPlane<uint8_t> a(9, 7), b(9, 7, 5), d(9, 7, 2), e(9, 7, 3);
    PatchView left{a, d, -1}, right{b, e, 1};
    ASSERT_EQ(left.prepare(), Status::ok);
    ASSERT_EQ(right.prepare(), Status::ok);
    // All left pixels get disparity 2, so column i is compared with column i - 2 of the right
    // image, or with column 0 where that would be negative.
    d.fill(2);
    planeCostInit(left, right);
    const auto gradient = [](Plane<const uint8_t> p, int x, int y) {
        // The first row and column have no earlier neighbour to subtract, so their gradient is 0.
        if (x == 0 || y == 0) return 0;
        return static_cast<int>(std::hypot(p.at(x, y) - p.at(x - 1, y), p.at(x, y) - p.at(x, y - 1)));
    };
    for (int y = 0; y < 7; ++y) {
        for (int x = 0; x < 9; ++x) {
            double cost = 0;
            // The window is lopsided: it runs from three before the pixel to two after it, and the
            // last row and column are left out even for pixels beside them.
            for (int j = std::max(y - 3, 0); j < std::min(y + 3, 6); ++j) {
                for (int i = std::max(x - 3, 0); i < std::min(x + 3, 8); ++i) {
                    const int m = std::max(i - 2, 0),
                              step = std::abs(a.plane().at(i, j) - b.plane().at(m, j));
                    const int bend = std::abs(gradient(a, i, j) - gradient(b, m, j));
                    // The division by 10 is one of integers, so steps up to 9 keep the full weight
                    // and a step of 25 gives exp(-2). Both differences are capped, so with a bend
                    // of 5 that pixel adds 0.135 * (1 + 1.8) = 0.38.
                    cost += std::exp(-(step / 10)) * (std::min(step, 10) * 0.1 + std::min(bend, 2) * 0.9);
                }
            }
            ASSERT_NEAR(left.cost[left.at(x, y)], cost, 1e-4);
        }
    }
}

TEST(PatchMatch, StartsWithPlanesThroughTheirPixels) {
    GuardedPlane<uint8_t> image(31, 17), d(31, 17, 2);
    PatchView view{image, d, -1};
    ASSERT_EQ(view.prepare(), Status::ok);
    randomPlaneInit(view, 20);
    int largest = 0;
    for (int y = 0; y < 17; ++y) {
        for (int x = 0; x < 31; ++x) {
            const DisparityPlane p = view.planes[view.at(x, y)];
            const int value = d.plane().at(x, y);
            largest = std::max(largest, value);
            // The tolerance grows with c, because a large c is cancelled by the slopes and leaves
            // a larger rounding error.
            EXPECT_NEAR(p.a * x + p.b * y + p.c, value, 1e-3 * (1 + std::fabs(p.c)));
            EXPECT_LE(p.a, 0);
        }
    }
    // The bound of 20 is exclusive, and among 527 pixels the top value has to turn up.
    EXPECT_EQ(largest, 19);
}

TEST(PatchMatch, TakesAnySizeAndSaysNo) {
    for (const test::Size s : test::kTrickySizes) {
        if (s.width * s.height > 600) continue;
        GuardedPlane<uint8_t> a(s.width, s.height), b(s.width, s.height, 2), d(s.width, s.height),
            e(s.width, s.height);
        EXPECT_EQ(patchMatchStereo(a, b, 256, d, e), Status::ok);
    }
    GuardedPlane<uint8_t> a(9, 9), b(8, 9), d(9, 9), e(9, 9);
    EXPECT_EQ(patchMatchStereo(a, b, 16, d, e), Status::invalid);
    EXPECT_EQ(patchMatchStereo(a, a, 0, d, e), Status::invalid);
    // Fails an early and a later allocation; both must come back as a status.
    for (const int failing : {1, 6}) {
        const test::FailAllocation fail(failing);
        EXPECT_EQ(patchMatchStereo(a, a, 16, d, e), Status::noMemory);
    }
}

}  // namespace
}  // namespace tov
