/*
 * Compares the box filters with direct sums over the whole window, where coordinates outside the
 * image are clamped so that edge samples repeat. Each size runs with a radius of zero, small ones
 * and larger ones, and the byte filter also with and without a pool. A last test makes memory run
 * out and expects an untouched output.
 */
#include "mat/box_filter.h"

#include <algorithm>

#include "support/fail.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

uint8_t plainMean(Plane<const uint8_t> src, int x, int y, int r) {
    uint32_t sum = 0;
    for (int j = -r; j <= r; ++j) {
        for (int i = -r; i <= r; ++i) {
            sum += src.at(std::clamp(x + i, 0, src.width - 1), std::clamp(y + j, 0, src.height - 1));
        }
    }
    // Dividing is done by a reciprocal with 22 fraction bits, rounded down, plus a half. Radius 1
    // gives 4194304 / 9 = 466033. The sum is at most 255 times the window area, so the product
    // stays below 255 * 2^22 and fits 32 bits.
    const uint32_t reciprocal = (1u << 22) / static_cast<uint32_t>((2 * r + 1) * (2 * r + 1));
    return static_cast<uint8_t>((sum * reciprocal + (1u << 21)) >> 22);
}

TEST(BoxFilter, EqualsTheWindowMeanAtEverySizeAndRadius) {
    test::Pool pool;
    for (const test::Size s : test::kTrickySizes) {
        for (const int radius : {0, 1, 4, 5, 30}) {
            // The two outputs start with different contents, so a pixel that both runs skip would
            // show up as a difference.
            GuardedPlane<uint8_t> src(s.width, s.height, 1), dst(s.width, s.height, 2),
                alone(s.width, s.height, 3);
            ASSERT_EQ(boxFilter(pool, src, dst, radius), Status::ok);
            ASSERT_EQ(boxFilter(nullptr, src, alone, radius), Status::ok);
            EXPECT_EQ(dst.pixels(), alone.pixels());
            for (int y = 0; y < s.height; ++y) {
                for (int x = 0; x < s.width; ++x) {
                    ASSERT_EQ(dst.plane().at(x, y), plainMean(src, x, y, radius))
                        << s.width << " x " << s.height << ", radius " << radius << ", at " << x << ", " << y;
                }
            }
        }
    }
}

TEST(BoxFilter, SumsOfThreeChannelsStayApart) {
    test::Pool pool;
    for (const int radius : {0, 1, 6}) {
        GuardedPlane<uint32_t> src(3 * 5, 17), dst(3 * 5, 17, 2);
        ASSERT_EQ(boxSumC3(pool, src, dst, radius), Status::ok);
        for (int y = 0; y < 17; ++y) {
            for (int x = 0; x < 15; ++x) {
                uint32_t sum = 0;
                for (int j = -radius; j <= radius; ++j) {
                    for (int i = -radius; i <= radius; ++i) {
                        // Clamping works on pixels, not values, so the channel x % 3 is kept. With
                        // radius 6 at pixel 0, pixel 0 counts seven times, pixels 1 to 3 once each
                        // and pixel 4 three times.
                        sum +=
                            src.plane().at(3 * std::clamp(x / 3 + i, 0, 4) + x % 3, std::clamp(y + j, 0, 16));
                    }
                }
                ASSERT_EQ(dst.plane().at(x, y), sum) << "radius " << radius << " at " << x << ", " << y;
            }
        }
    }
}

TEST(BoxFilter, LeavesTheOutputAloneWithoutMemory) {
    GuardedPlane<uint8_t> src(9, 9), dst(9, 9, 2);
    // Copied before the failure is set up, so that this copy cannot be the allocation that fails.
    const auto before = dst.pixels();
    const test::FailAllocation fail(1);
    EXPECT_EQ(boxFilter(nullptr, src, dst, 1), Status::noMemory);
    EXPECT_EQ(dst.pixels(), before);
}

}  // namespace
}  // namespace tov
