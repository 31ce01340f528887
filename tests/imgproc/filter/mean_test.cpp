/*
 * Checks the box filters against plain sums over each window. qcvBoxFilterU8 is expected to round
 * to nearest and the filters compared with truncatedMean to cut, both by multiplying with a
 * floored reciprocal and shifting. qcvFilterBoxYUYV has an even window and an untouched margin, so
 * its test adds up the bytes itself.
 */
#include <algorithm>
#include <numeric>

#include "support/fail.h"
#include "support/guarded_plane.h"
#include "support/pools.h"
#include "tovalin/toolkit/filter.h"

namespace tov {
namespace {

using test::GuardedPlane;

/// Sum over the window around (x, y), edge pixels repeated.
uint32_t windowSum(Plane<const uint8_t> src, int x, int y, int r) {
    // Repeated edge pixels count each time, so the divisor is (2r + 1)^2 everywhere.
    uint32_t sum = 0;
    for (int j = -r; j <= r; ++j) {
        for (int i = -r; i <= r; ++i) {
            sum += src.at(std::clamp(x + i, 0, src.width - 1), std::clamp(y + j, 0, src.height - 1));
        }
    }
    return sum;
}

TEST(BoxFilterU8, EqualsTheWindowMeanWithAndWithoutPool) {
    test::Pool pool;
    // The radius the filter works with is used: 20 becomes 9 at width 10 and 11 at width 11, the
    // largest odd number within the width, while 40 stays at width 67. A small height does not cut
    // it.
    const struct {
        int radius, width, used;  // a radius above the width is cut
    } radii[] = {{0, 67, 0}, {1, 67, 1}, {7, 67, 7}, {20, 10, 9}, {20, 11, 11}, {40, 67, 40}};
    for (const auto& c : radii) {
        for (const int height : {1, 5, 16, 70}) {
            GuardedPlane<uint8_t> src(c.width, height, 1), alone(c.width, height, 2),
                pooled(c.width, height, 3);
            const auto run = [&](QcvParallelPool* workers, GuardedPlane<uint8_t>& dst) {
                return qcvBoxFilterU8(workers, src.plane().data, dst.plane().data, c.width, height,
                                      static_cast<int32_t>(src.plane().pitch),
                                      static_cast<int32_t>(dst.plane().pitch), c.radius);
            };
            ASSERT_EQ(run(nullptr, alone), 0);
            ASSERT_EQ(run(pool, pooled), 0);
            EXPECT_EQ(pooled.pixels(), alone.pixels());
            // For radius 1 this is 466033: nine pixels of 100 give 900 * 466033 + 2^21, which
            // shifts down to 100. Sum times reciprocal is at most 255 * 2^22, so 32 bits hold it
            // with the rounding term.
            const uint32_t reciprocal =
                (1u << 22) / static_cast<uint32_t>((2 * c.used + 1) * (2 * c.used + 1));
            for (int y = 0; y < height; ++y) {
                for (int x = 0; x < c.width; ++x) {
                    ASSERT_EQ(alone.plane().at(x, y),
                              (windowSum(src, x, y, c.used) * reciprocal + (1u << 21)) >> 22)
                        << "radius " << c.radius << ", " << c.width << " x " << height << ", at " << x << ", "
                        << y;
                }
            }
        }
    }
    uint8_t pixel = 0;
    EXPECT_EQ(qcvBoxFilterU8(nullptr, nullptr, &pixel, 1, 1, 1, 1, 1), -1);
    const test::FailAllocation fail(1);
    EXPECT_EQ(qcvBoxFilterU8(nullptr, &pixel, &pixel, 1, 1, 1, 1, 1), -5);
}

/// The truncated mean over k x k pixels, as the in-place filters define it.
int truncatedMean(Plane<const uint8_t> src, int x, int y, uint32_t k) {
    // As k is odd, k / 2 is the radius. The floored reciprocal can pull even exact means down: for
    // k = 3 it is 932067, and nine pixels of 100 come out as 99.
    return static_cast<int>((windowSum(src, x, y, static_cast<int>(k / 2)) * ((1u << 23) / (k * k))) >> 23);
}

TEST(FilterBoxU8, GivesTheSameInPlace) {
    const struct {
        int width, height;
        uint32_t k, used;
    } cases[] = {{4, 4, 3, 3}, {33, 20, 5, 5}, {10, 30, 15, 9}, {40, 6, 31, 31}};
    for (const auto& c : cases) {
        GuardedPlane<uint8_t> src(c.width, c.height, 1), dst(c.width, c.height, 2);
        // Counted in bytes and by the k passed in, not the one used: k = 15 at width 10 takes 340.
        const auto size = (4 + 2 * c.k) * static_cast<uint32_t>(c.width);
        std::vector<uint32_t> scratch(size / 4 + 1, 0xABABABAB);
        const auto run = [&](uint8_t* out) {
            return qcvFilterBoxu8(src.plane().data, out, scratch.data(), c.k, static_cast<uint32_t>(c.width),
                                  static_cast<uint32_t>(c.height), static_cast<uint32_t>(src.plane().pitch));
        };
        const auto before = src.pixels();
        ASSERT_EQ(run(dst.plane().data), 0);
        for (int y = 0; y < c.height; ++y) {
            for (int x = 0; x < c.width; ++x) {
                ASSERT_EQ(dst.plane().at(x, y), truncatedMean(src, x, y, c.used))
                    << "k " << c.k << ", at " << x << ", " << y;
            }
        }
        // This overwrites src, so it has to follow the comparison that still reads it.
        ASSERT_EQ(run(src.plane().data), 0);
        EXPECT_EQ(src.pixels(), dst.pixels());
        // The last word begins with size % 4 bytes of scratch, which the shift drops on a
        // little-endian machine. At width 33 and k = 5, size is 462, so two bytes are dropped and
        // two are checked.
        EXPECT_EQ(scratch.back() >> 8 * (size % 4), 0xABABABAB >> 8 * (size % 4)) << "scratch overrun";
    }
    uint8_t image[64];
    uint32_t scratch[1];
    for (const uint32_t k : {1u, 4u, 259u}) EXPECT_EQ(qcvFilterBoxu8(image, image, scratch, k, 8, 8, 8), -2);
}

TEST(FilterBoxYuyv, SmoothsLumaAloneOrEverything) {
    constexpr int width = 20, height = 17;
    GuardedPlane<uint8_t> image(2 * width, height, 1), luma(width, height, 2);
    const auto pitch = image.plane().pitch;
    const auto before = image.pixels();
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) luma.plane().at(x, y) = image.plane().at(2 * x, y);
    }
    // (4 + 2 * 7) * 20 bytes are 360, or 90 words.
    std::vector<uint32_t> scratch((4 + 14) * width / 4);
    ASSERT_EQ(qcvFilterBoxYUYVInplaceLuma(image.plane().data, scratch.data(), 7, width, height,
                                          static_cast<uint32_t>(pitch)),
              0);
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            ASSERT_EQ(image.plane().at(2 * x, y), truncatedMean(luma, x, y, 7)) << x << ", " << y;
            ASSERT_EQ(image.plane().at(2 * x + 1, y), before[static_cast<size_t>(2 * (y * width + x) + 1)]);
        }
    }
}

TEST(FilterBoxYuyv, AveragesAllChannelsInsideAMargin) {
    constexpr int width = 16, height = 14, side = 4;
    GuardedPlane<uint8_t> image(2 * width, height, 1);
    const auto before = image.pixels();
    const auto old = [&](int byte, int y) { return before[static_cast<size_t>(2 * width * y + byte)]; };
    std::vector<uint32_t> y(20 * 15), u(12 * 15), v(12 * 15);
    ASSERT_EQ(qcvFilterBoxYUYV(image.plane().data, y.data(), u.data(), v.data(),
                               static_cast<int32_t>(image.plane().pitch), width, height, 2),
              0);
    for (int row = 0; row < height; ++row) {
        for (int byte = 0; byte < 2 * width; ++byte) {
            int expected = old(byte, row);
            const int x = byte / 2;
            // Pixels closer than two to an edge on any side keep their old bytes.
            if (row >= 2 && row < height - 2 && x >= 2 && x < width - 2) {
                // Luma recurs every 2 bytes and each chroma every 4, so four pixels hold 4 or 2
                // samples in a row. Byte 8 takes bytes 4, 6, 8 and 10, byte 9 takes 5 and 9.
                const int step = byte % 2 == 0 ? 2 : 4, count = 2 * side / step;
                int sum = 0;
                // The window has no middle row: it spans two rows above, the row itself and one
                // below.
                for (int j = -2; j < 2; ++j) {
                    for (int i = 0; i < count; ++i) sum += old(byte - side + step * i, row + j);
                }
                // Half the divisor rounds to nearest: a chroma sum of 100 over 8 samples gives 13.
                expected = (sum + side * count / 2) / (side * count);
            }
            ASSERT_EQ(image.plane().at(byte, row), expected) << "byte " << byte << " of row " << row;
        }
    }
    EXPECT_EQ(qcvFilterBoxYUYV(image.plane().data, y.data(), u.data(), v.data(), 32, width, height, 1), -2);
}

}  // namespace
}  // namespace tov
