/*
 * Checks the warping of disparity and confidence planes into a view, where a matrix takes each
 * view pixel to its source. Near-whole shifts must copy pixels unchanged, a turn must sample a
 * linear ramp correctly, and random perspective matrices must give the same pixels as a plain walk
 * built on forSources. Pixels without a source are expected to be 0.
 */
#include "engine/rectify/warp.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "engine/rectify/warp_walk.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

constexpr int kWidth = 60, kHeight = 40;

// Rotates by `degrees` about the origin and then shifts by (x, y).
Mat3 turn(double degrees, double x, double y) {
    const double a = degrees * M_PI / 180, c = std::cos(a), s = std::sin(a);
    return {{c, -s, x, s, c, y, 0, 0, 1}};
}

TEST(WarpToView, MovesByWholePixelsWhenTheCornersDo) {
    test::GuardedPlane<uint8_t> src(kWidth, kHeight, 3), out(kWidth, kHeight);
    test::GuardedPlane<uint32_t> wide(kWidth, kHeight, 4), wideOut(kWidth, kHeight);
    // Each corner's shift rounds to the same whole numbers: with the 0.3 degree turn, y moves by
    // 5.6 at the left and about 5.9 at the right, both 6. For the huge shift, 1000 merely stands
    // for a source wholly outside the frame.
    const struct {
        Mat3 toSource;
        int dx, dy;
    } cases[] = {
        {turn(0, 0.4, -0.4), 0, 0},  {turn(0, 3.6, -2.4), 4, -2},     {turn(0.3, -7.2, 5.6), -7, 6},
        {turn(0, 1000, 0), 1000, 0}, {turn(0, 1e12, -1e12), 1000, 0},
    };
    for (const auto& c : cases) {
        warpDisparityToView(nullptr, src, out, c.toSource, Filter::nearest);
        warpConfidenceToView(nullptr, wide, wideOut, c.toSource);
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                const int u = x + c.dx, v = y + c.dy;
                const bool inside = u >= 0 && v >= 0 && u < kWidth && v < kHeight;
                ASSERT_EQ(out.plane().at(x, y), inside ? src.plane().at(u, v) : 0) << c.dx << ": " << x;
                ASSERT_EQ(wideOut.plane().at(x, y), inside ? wide.plane().at(u, v) : 0) << c.dx << ": " << x;
            }
    }
}

TEST(WarpToView, FollowsATurn) {
    test::GuardedPlane<uint8_t> src(kWidth, kHeight), out(kWidth, kHeight);
    // The ramp peaks at 2 * 59 + 3 * 39 = 235, so it fits a byte, and being linear it is
    // reproduced by bilinear blending up to rounding.
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) src.plane().at(x, y) = static_cast<uint8_t>(2 * x + 3 * y);
    const Mat3 m = turn(8, 3, -2);
    for (const Filter filter : {Filter::nearest, Filter::bilinear}) {
        warpDisparityToView(nullptr, src, out, m, filter);
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                const Vec3 p = m * Vec3{static_cast<double>(x), static_cast<double>(y), 1};
                const bool inside = p[0] >= 0 && p[1] >= 0 && p[0] < kWidth - 1 && p[1] < kHeight - 1;
                // Only places with all four neighbours in the source are compared; the border is
                // left to the other tests.
                if (!inside) continue;
                // Nearest here means the pixel at or before the place: (10.9, 5.2) gives 2 * 10 +
                // 3 * 5 = 35, while blending gives 37.4.
                const double expected = filter == Filter::nearest
                                            ? 2 * std::floor(p[0]) + 3 * std::floor(p[1])
                                            : 2 * p[0] + 3 * p[1];
                ASSERT_NEAR(out.plane().at(x, y), expected, filter == Filter::nearest ? 0.01 : 1);
            }
    }
}

/// The pixels of the plain walk, whatever the size and wherever the horizon lies.
TEST(WarpToView, FindsNearestPixelsLikeThePlainWalk) {
    std::mt19937 random(1);
    const auto from = [&](double low, double high) {
        return low + (high - low) * (random() % 10007) / 10006;
    };
    const test::Pool pool;
    int drawn = 0;
    for (int i = 0; i < 300; ++i) {
        const int width = 1 + static_cast<int>(random() % 600), height = 1 + static_cast<int>(random() % 20);
        // Every third matrix tilts strongly: 0.02 over hundreds of columns can bring the
        // denominator through zero inside the picture. The others change it by less than 0.01.
        const double tilt = i % 3 ? 1e-5 : 0.02;
        const double a = from(-0.1, 0.1), b = from(-0.1, 0.1), c = from(-9, 9), d = from(-9, 9);
        const double e = from(-tilt, tilt), f = from(-tilt, tilt);
        const Mat3 m{{1 + a, b, c, -b, 1 - a, d, e, f, 1}};
        // Matrices that amount to a whole shift are covered by the first test.
        if (wholeShift(m, width, height)) continue;
        test::GuardedPlane<uint8_t> src(width, height), expected(width, height, 2),
            out[3] = {{width, height, 3}, {width, height, 4}, {width, height, 5}};
        test::GuardedPlane<uint32_t> wide(width, height), wideExpected(width, height, 2),
            wideOut(width, height, 3);
        expected.fill(0), wideExpected.fill(0);
        forSources(nullptr, width, height, m, [&](int x, int y, int u, int v) {
            // The walk gives sixteenths of a pixel. Shifting rounds down, so -1 stays outside as
            // -1, where dividing by 16 would move it to pixel 0.
            u >>= 4, v >>= 4;
            // The last source column and row count as outside too, and such pixels keep the 0
            // filled in above.
            if (u < 0 || v < 0 || u >= width - 1 || v >= height - 1) return;
            expected.plane().at(x, y) = src.plane().at(u, v);
            wideExpected.plane().at(x, y) = wide.plane().at(u, v);
            ++drawn;
        });
        warpResultsToView(pool, m, {{src, out[0]}, {src, out[1]}, {src, out[2]}}, {wide, wideOut});
        for (auto& o : out) ASSERT_EQ(o.pixels(), expected.pixels()) << i;
        ASSERT_EQ(wideOut.pixels(), wideExpected.pixels()) << i;
    }
    // Guards against the comparison passing on pictures that are almost all black.
    EXPECT_GT(drawn, 300000);
}

}  // namespace
}  // namespace tov
