/*
 * Compares the box filter with a mean summed afresh for each window, with and without a pool, and
 * checks that a failed allocation leaves the output as it was.
 */
#include "engine/mat/box_filter.h"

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
            // Edge pixels are repeated beyond the image, so the window has the same number of
            // samples everywhere.
            sum += src.at(std::clamp(x + i, 0, src.width - 1), std::clamp(y + j, 0, src.height - 1));
        }
    }
    // Fixed-point division with 22 fractional bits, which the filter has to match to the bit. For
    // r = 1 the reciprocal is 4194304 / 9 = 466033, and nine times 255 comes back as 255. The
    // product stays at or below 255 * 2^22, so 32 bits suffice even after adding the half for
    // rounding.
    const uint32_t reciprocal = (1u << 22) / static_cast<uint32_t>((2 * r + 1) * (2 * r + 1));
    return static_cast<uint8_t>((sum * reciprocal + (1u << 21)) >> 22);
}

TEST(BoxFilter, EqualsTheWindowMeanAtEverySizeAndRadius) {
    test::Pool pool;
    for (const test::Size s : test::kTrickySizes) {
        for (const int radius : {0, 1, 4, 5, 30}) {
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

TEST(BoxFilter, LeavesTheOutputAloneWithoutMemory) {
    GuardedPlane<uint8_t> src(9, 9), dst(9, 9, 2);
    const auto before = dst.pixels();
    // Declared after the planes and the copy of the pixels, so that their own allocations are not
    // the ones to fail.
    const test::FailAllocation fail(1);
    EXPECT_EQ(boxFilter(nullptr, src, dst, 1), Status::noMemory);
    EXPECT_EQ(dst.pixels(), before);
}

}  // namespace
}  // namespace tov
