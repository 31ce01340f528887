/*
 * Checks blurs, pyramid steps and raw box sums against kernels worked out directly, one output
 * pixel at a time. Much of what sets them apart is what they take for a pixel outside the image:
 * the nearest one, a mirrored one or the column in the middle. The lambdas given to
 * expectSameHoweverCut check the values themselves and then return them, so that runs can be
 * compared as well.
 */
#include "mat/smooth.h"

#include "mat/image_mat.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(Smooth, EqualsItsKernel) {
    const struct {
        Status (*blur)(QcvParallelPool*, Plane<const uint8_t>, Plane<uint8_t>);
        std::vector<int> weights;
        int rows;            // border mode of rows
        bool centreColumns;  // a column outside counts as the middle one
    } cases[] = {{blur3Tap, {1, 2, 1}, kBorderReplicate, false},
                 {blur5Tap, {1, 4, 6, 4, 1}, kBorderReplicate, false},
                 {blur7Tap, {8, 28, 56, 72, 56, 28, 8}, kBorderReplicate, true},
                 {mean3x3Band, {1, 1, 1}, kBorderReflect101, false},
                 {boxMean3x3Band, {1, 1, 1}, kBorderReflect101, false}};
    for (const auto& c : cases) {
        const int taps = static_cast<int>(c.weights.size()), radius = taps / 2;
        for (const test::Size s : test::kTrickySizes) {
            if (s.width < taps || s.height < taps) continue;
            GuardedPlane<uint8_t> src(s.width, s.height);
            test::expectSameHoweverCut([&](QcvParallelPool* pool, int) {
                GuardedPlane<uint8_t> dst(s.width, s.height, 2);
                EXPECT_EQ(c.blur(pool, src, dst), Status::ok);
                for (int y = 0; y < s.height; ++y) {
                    for (int x = 0; x < s.width; ++x) {
                        int sum = 0, total = 0;
                        for (int i = 0; i < taps * taps; ++i) {
                            const int at = x + i % taps - radius;
                            // With 7 taps at x = 1, column -2 becomes 1 here, where
                            // kBorderReplicate would give 0 and kBorderReflect101 would give 2.
                            // Rows still follow c.rows.
                            const int column = c.centreColumns ? (at < 0 || at >= s.width ? x : at)
                                                               : borderInterpolate(at, s.width, c.rows);
                            // The kernel is the product of the weights in both directions, so
                            // total ends as the square of their sum: 16 for 1, 2, 1 and 65536 for
                            // the 7 taps.
                            const int w = c.weights[static_cast<size_t>(i % taps)] *
                                          c.weights[static_cast<size_t>(i / taps)];
                            sum += w * src.plane().at(column, borderInterpolate(y + i / taps - radius,
                                                                                s.height, c.rows));
                            total += w;
                        }
                        // This is sum / total + 1/2 cut down, so halves round up: a sum of 40 out
                        // of 16 gives 96 / 32 = 3.
                        EXPECT_EQ(dst.plane().at(x, y), (2 * sum + total) / (2 * total))
                            << taps << " taps at " << x << ", " << y;
                    }
                }
                return dst.pixels();
            });
        }
    }
}

TEST(Smooth, PyramidHalvesGray) {
    const int weights[] = {1, 4, 6, 4, 1};
    for (const test::Size s : test::kTrickySizes) {
        // Two columns beyond the edge are mirrored without repeating the edge, so -2 becomes 2,
        // which takes at least three of them. The same goes for rows.
        if (s.width < 3 || s.height < 3) continue;
        GuardedPlane<uint8_t> src(s.width, s.height);
        test::expectSameHoweverCut([&](QcvParallelPool* pool, int) {
            GuardedPlane<uint8_t> dst((s.width + 1) / 2, (s.height + 1) / 2, 2);
            EXPECT_EQ(pyrDownLevel(pool, src, dst), Status::ok);
            for (int y = 0; y < dst.plane().height; ++y)
                for (int x = 0; x < dst.plane().width; ++x) {
                    // The weights add up to 256, so starting at 128 makes the shift round to
                    // nearest.
                    int sum = 128;
                    for (int i = 0; i < 25; ++i)
                        sum +=
                            weights[i / 5] * weights[i % 5] *
                            src.plane().at(borderInterpolate(2 * x + i % 5 - 2, s.width, kBorderReflect101),
                                           borderInterpolate(2 * y + i / 5 - 2, s.height, kBorderReflect101));
                    EXPECT_EQ(dst.plane().at(x, y), sum >> 8) << x << ", " << y;
                }
            return dst.pixels();
        });
    }
}

TEST(Smooth, PyramidHalvesColours) {
    test::Pool pool;
    GuardedPlane<Bgr> src(8, 6), dst(4, 3, 2);
    for (int y = 0; y < 6; ++y) {
        for (int x = 0; x < 8; ++x)
            src.plane().at(x, y) = {static_cast<uint8_t>(10 * (x + 1)), 200,
                                    static_cast<uint8_t>(x == 7 ? 255 : 0)};
    }
    ASSERT_EQ(pyramidDownC3(pool, src, dst), Status::ok);
    // The blue ramp shows the borders. At the left, 10 stands in for two missing columns: (10 + 40
    // + 60 + 80 + 30) / 16 = 13.75 gives 14. At the right, column 6 stands in for 7 and 8: (50 +
    // 240 + 420 + 280 + 70) / 16 = 66.25 gives 66.
    const int ramp[] = {14, 30, 50, 66};
    for (int y = 0; y < 3; ++y) {
        for (int x = 0; x < 4; ++x) {
            EXPECT_EQ(dst.plane().at(x, y).b, ramp[x]);
            EXPECT_EQ(dst.plane().at(x, y).g, 200);
            EXPECT_EQ(dst.plane().at(x, y).r, 0);  // the last column isn't read
        }
    }
}

TEST(Smooth, SumsOfThreeChannelsStayApart) {
    GuardedPlane<uint32_t> src(3 * 5, 4), dst(3 * 5, 4, 2);
    ASSERT_EQ(boxSum3x3C3Band(nullptr, src, dst), Status::ok);
    for (int y = 0; y < 4; ++y) {
        for (int x = 0; x < 15; ++x) {
            uint32_t sum = 0;
            for (int i = 0; i < 9; ++i) {
                // Element x is channel x % 3 of pixel x / 3, and only the pixel is moved and
                // mirrored: for x = 4 a row adds its elements 1, 4 and 7.
                const int column = borderInterpolate(x / 3 + i % 3 - 1, 5, kBorderReflect101);
                sum += src.plane().at(3 * column + x % 3,
                                      borderInterpolate(y + i / 3 - 1, 4, kBorderReflect101));
            }
            ASSERT_EQ(dst.plane().at(x, y), sum) << x << ", " << y;
        }
    }
}

}  // namespace
}  // namespace tov
