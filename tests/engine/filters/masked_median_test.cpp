/*
 * Compares two masked median filters with a plain sort of each window. The first replaces the
 * selected pixels. The second takes a mask of half the size, whose values also serve as blending
 * weights when a pool is given. Both must leave pixels alone whose window doesn't fit, so each
 * test keeps an untouched plane of the same seed to compare with.
 */
#include "engine/filters/masked_median.h"

#include <algorithm>

#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;
using test::Pool;

// Reads without clamping, so the whole window must lie inside the plane; callers check that first.
// A window has an odd number of values, so the middle is unique: with radius 1 it is index 4 of 9.
uint8_t plainMedian(Plane<const uint8_t> src, int x, int y, int radius) {
    std::vector<uint8_t> all;
    for (int j = -radius; j <= radius; ++j) {
        all.insert(all.end(), src.row(y + j) + x - radius, src.row(y + j) + x + radius + 1);
    }
    std::nth_element(all.begin(), all.begin() + static_cast<int>(all.size()) / 2, all.end());
    return all[all.size() / 2];
}

bool inside(Plane<const uint8_t> plane, int x, int y, int left, int top) {
    return x >= left && x < plane.width - left && y >= top && y < plane.height - top;
}

/// Runs of selected pixels of every length, between long empty stretches.
void thinOut(Plane<uint8_t> mask) {
    // Keeps one in three stretches of seven columns, shifted from row to row, and then drops
    // values under 60, which cuts the stretches into shorter runs. What remains has weights from
    // 60 to 255.
    for (int y = 0; y < mask.height; ++y) {
        for (int x = 0; x < mask.width; ++x) {
            if ((x / 7 + y) % 3 != 0 || mask.at(x, y) < 60) mask.at(x, y) = 0;
        }
    }
}

// The smallest sizes have no room for the larger windows. At 3 x 3, radius 1 leaves one pixel to
// filter and radius 2 none.
constexpr test::Size kSizes[] = {{3, 3}, {7, 7}, {21, 40}, {64, 33}, {131, 20}};

TEST(MaskedMedian, ReplacesSelectedPixelsOnly) {
    Pool pool;
    for (const test::Size s : kSizes) {
        for (const int radius : {1, 2, 3, 6}) {
            GuardedPlane<uint8_t> src(s.width, s.height, 1), mask(s.width, s.height, 4);
            thinOut(mask);
            for (QcvParallelPool* const p :
                 {static_cast<QcvParallelPool*>(pool), (QcvParallelPool*)nullptr}) {
                // dst and before share a seed and so begin with equal contents, which makes before
                // the expectation for unselected pixels.
                GuardedPlane<uint8_t> dst(s.width, s.height, 2), before(s.width, s.height, 2);
                maskedMedian(p, src, dst, mask, radius);
                for (int y = 0; y < s.height; ++y) {
                    for (int x = 0; x < s.width; ++x) {
                        const bool selected = mask.plane().at(x, y) != 0 && inside(src, x, y, radius, radius);
                        ASSERT_EQ(dst.plane().at(x, y),
                                  selected ? plainMedian(src, x, y, radius) : before.plane().at(x, y))
                            << "radius " << radius << ", at " << x << ", " << y;
                    }
                }
            }
        }
    }
}

/// The pair of columns that x belongs to must start inside, and the window must fit.
bool pairInside(Plane<const uint8_t> plane, int x, int y, int radius) {
    // The margin is the radius rounded up to even: 2 for radius 1 or 2, and 4 for radius 3. even
    // is the first column of the pair that shares one mask value. The extra test on x + radius
    // matters for the second column of the last pair.
    const int margin = (radius + 1) / 2 * 2, even = x / 2 * 2;
    return even >= margin && even < plane.width - margin && x + radius < plane.width && y >= radius &&
           y < plane.height - radius;
}

TEST(MaskedMedianHalfRes, BlendsByTheMask) {
    Pool pool;
    for (const test::Size s : kSizes) {
        for (const int radius : {1, 2, 3}) {
            // The mask's size is rounded up, so that an odd last column or row has a mask value
            // too: 7 columns need 4.
            GuardedPlane<uint8_t> src(s.width, s.height, 1), mask((s.width + 1) / 2, (s.height + 1) / 2, 4);
            GuardedPlane<uint8_t> dst(s.width, s.height, 2), alone(s.width, s.height, 2),
                before(s.width, s.height, 2);
            thinOut(mask);
            maskedMedianHalfRes(pool, src, dst, mask, radius);
            maskedMedianHalfRes(nullptr, src, alone, mask, radius);
            for (int y = 0; y < s.height; ++y) {
                for (int x = 0; x < s.width; ++x) {
                    const int m = pairInside(src, x, y, radius) ? mask.plane().at(x / 2, y / 2) : 0;
                    const int old = before.plane().at(x, y);
                    const int median = m != 0 ? plainMedian(src, x, y, radius) : old;
                    // With m = 100, an old value of 50 and a median of 200, this gives (7750 +
                    // 20000 + 128) / 256 = 108. The weights add up to 255 but are divided by 256,
                    // so even m = 255 ends slightly below a median of 200, at 199.
                    ASSERT_EQ(dst.plane().at(x, y), m != 0 ? ((255 - m) * old + m * median + 128) / 256 : old)
                        << "radius " << radius << ", " << x << ", " << y;
                    // Without a pool the expected value is the median itself, not a blend; the
                    // mask only selects.
                    ASSERT_EQ(alone.plane().at(x, y), median) << x << ", " << y;
                }
            }
        }
    }
}

}  // namespace
}  // namespace tov
