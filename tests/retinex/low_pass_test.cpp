/*
 * Checks kdlPyramidFilter against a slow version written straight from its definition, and
 * lightDeviation against the exact root. plainLowPass halves a Grid until one side is a single
 * pixel, then blends each level with the smoothed coarser one on the way back up. The runs with
 * and without a pool work on copies made before the plain version overwrites its grid, and both
 * have to agree with it in every value.
 */
#include "retinex/low_pass.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "support/pools.h"

namespace tov {
namespace {

struct Grid {
    int width, height;
    std::vector<int16_t> v;

    Grid(int w, int h) : width(w), height(h), v(static_cast<size_t>(w) * h) {}
    int at(int x, int y) const {
        x = std::clamp(x, 0, width - 1), y = std::clamp(y, 0, height - 1);
        return v[static_cast<size_t>(y * width + x)];
    }
    Plane<int16_t> plane() { return {v.data(), width, height, ptrdiff_t{width} * 2}; }
};

/// 1 2 1 down, then across; each rounded.
int smoothAt(const Grid& g, int x, int y) {
    const auto column = [&](int i) { return (g.at(i, y - 1) + 2 * g.at(i, y) + g.at(i, y + 1) + 2) >> 2; };
    return (column(x - 1) + 2 * column(x) + column(x + 1) + 2) >> 2;
}

void plainLowPass(Grid& g, int level, std::vector<int>& shares, int percent, int least, int step) {
    if (g.width < 2 || g.height < 2) return;
    Grid half((g.width + 1) / 2, (g.height + 1) / 2);
    for (int y = 0; y < half.height; ++y) {
        for (int x = 0; x < half.width; ++x) {
            // With an odd width the last pair overlaps the one before it: of 3 columns, x = 1
            // averages columns 1 and 2. An odd height repeats the last row instead, through the
            // clamping in at().
            const int left = std::min(2 * x, g.width - 2);
            half.v[static_cast<size_t>(y * half.width + x)] =
                static_cast<int16_t>((g.at(left, 2 * y) + g.at(left + 1, 2 * y) + g.at(left, 2 * y + 1) +
                                      g.at(left + 1, 2 * y + 1) + 2) >>
                                     2);
        }
    }
    plainLowPass(half, level + 1, shares, percent, least, step);
    const int n = static_cast<int>(shares.size());
    // The recursion above comes first, so the coarsest blended level takes 922 of 1024. With 90,
    // 80 and 2 the next finer ones get 90 % of that, 830, then 88 % of 830, 730, and the
    // percentage stops falling at 80.
    shares.push_back(n == 0 ? 922 : (std::max(percent - step * (n - 1), least) * shares.back() + 50) / 100);
    for (int y = 0; y < g.height; ++y) {
        for (int x = 0; x < g.width; ++x) {
            int16_t& v = g.v[static_cast<size_t>(y * g.width + x)];
            v = static_cast<int16_t>(
                (smoothAt(half, x / 2, y / 2) * (1024 - shares.back()) + v * shares.back() + 512) >> 10);
        }
    }
}

TEST(LightLowPass, FollowsItsDefinitionAtAnySize) {
    test::Pool pool;
    for (const auto& [width, height] : {std::pair{2, 2}, {3, 3}, {1, 9}, {17, 2}, {65, 131}, {130, 63}}) {
        Grid expected(width, height);
        uint32_t seed = 1;
        // The upper 13 bits of the seed give levels from 0 to 8191, the same in every run.
        for (int16_t& v : expected.v) v = static_cast<int16_t>((seed = seed * 1664525 + 1013904223) >> 19);
        Grid threaded = expected, alone = expected;
        std::vector<int> shares;
        plainLowPass(expected, 0, shares, 90, 80, 2);
        LightFading fading{90, 80, 2}, again = fading;
        ASSERT_EQ(kdlPyramidFilter(nullptr, alone.plane(), fading), Status::ok);
        ASSERT_EQ(kdlPyramidFilter(pool, threaded.plane(), again), Status::ok);
        EXPECT_EQ(alone.v, expected.v) << width << " x " << height;
        EXPECT_EQ(threaded.v, expected.v) << width << " x " << height;
    }
}

TEST(LightLowPass, MeasuresDeviationsLikeTheRootTheyStandFor) {
    for (int d = -5678; d <= 5678; ++d) {
        const double exact = 32 * std::sqrt(std::min(d * d / 1024.0, 32767.0) + 64);
        // The sum loses less than 2, which is 4 at its root's steepest, and the root its fraction.
        ASSERT_LE(lightDeviation(d), exact) << d;
        ASSERT_GT(lightDeviation(d), exact - 5) << d;
    }
    EXPECT_EQ(lightDeviation(0), 256);
    EXPECT_EQ(lightDeviation(2508), 2520);
    EXPECT_EQ(lightDeviation(2509), 2521);
    // 5800 * 5800 / 1024 = 32851 lies above the limit of 32767, which the loop doesn't reach.
    EXPECT_EQ(lightDeviation(-5800), 5798);
}

}  // namespace
}  // namespace tov
