/*
 * Compares a family of median filters with a plain selection from a list of neighbours.
 * expectMedians carries most of the tests: it runs a filter with and without a pool and asks a
 * callback which neighbours count for each pixel, so border rules and window shapes are written
 * down in those callbacks. The 5 x 5 filter is also tried on a complete set of two-valued
 * patterns, and invalid window sizes must leave the output untouched.
 */
#include "engine/filters/median.h"

#include <algorithm>
#include <functional>

#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;
using test::Pool;
using Planes = std::function<void(QcvParallelPool*, Plane<const uint8_t>, Plane<uint8_t>)>;

// Takes its list by value, because nth_element reorders it. The lists used here have an odd
// length, so there is one middle value.
uint8_t median(std::vector<uint8_t> values) {
    std::nth_element(values.begin(), values.begin() + static_cast<int>(values.size()) / 2, values.end());
    return values[values.size() / 2];
}

/// With few levels most windows hold many equal values, with all of them hardly any.
void reduceLevels(Plane<uint8_t> plane, int levels) {
    for (int y = 0; y < plane.height; ++y) {
        for (int x = 0; x < plane.width; ++x) {
            // With levels = 2 the plane holds 0 and 127, with 5 it holds 0, 51, 102, 153 and 204.
            // With 256, values from 1 up drop by one.
            plane.at(x, y) = static_cast<uint8_t>(plane.at(x, y) % levels * 255 / levels);
        }
    }
}

/// Demands dst(x, y) = the median of src at the given neighbours, on a pool and without.
void expectMedians(const Planes& run, test::Size s, int levels,
                   const std::function<std::vector<uint8_t>(Plane<const uint8_t>, int, int)>& neighbours) {
    Pool pool;
    // Three seeds, so that neither output starts out equal to the other or to the source, and a
    // pixel skipped by one run is noticed.
    GuardedPlane<uint8_t> src(s.width, s.height, 1), dst(s.width, s.height, 2), alone(s.width, s.height, 3);
    reduceLevels(src, levels);
    run(pool, src, dst);
    run(nullptr, src, alone);
    EXPECT_EQ(dst.pixels(), alone.pixels());
    for (int y = 0; y < s.height; ++y) {
        for (int x = 0; x < s.width; ++x) {
            ASSERT_EQ(dst.plane().at(x, y), median(neighbours(src, x, y)))
                << s.width << " x " << s.height << ", at " << x << ", " << y;
        }
    }
}

// Neighbours outside the plane are replaced by the nearest border pixel, which then counts several
// times in the median.
std::vector<uint8_t> window(Plane<const uint8_t> src, int x, int y, int radius) {
    std::vector<uint8_t> all;
    for (int j = -radius; j <= radius; ++j) {
        for (int i = -radius; i <= radius; ++i) {
            all.push_back(src.at(std::clamp(x + i, 0, src.width - 1), std::clamp(y + j, 0, src.height - 1)));
        }
    }
    return all;
}

TEST(MedianFilter, EqualsTheMedianForEveryWindow) {
    std::vector<test::Size> sizes(std::begin(test::kTrickySizes), std::end(test::kTrickySizes));
    sizes.push_back({1027, 6});  // wider than what is worked on at a time
    for (const int k : {1, 3, 5, 7, 11}) {
        for (const test::Size s : sizes) {
            // A radius larger than the shorter side is refused by the filter, as tested further
            // down. A radius equal to it is still allowed and tried.
            if (k / 2 > std::min(s.width, s.height)) continue;
            for (const int levels : {2, 5, 256}) {
                // planes stands for the pool, the source and the destination; the window size
                // follows as the last argument.
                expectMedians([&](auto... planes) { EXPECT_EQ(medianFilter(planes..., k), Status::ok) << k; },
                              s, levels, [&](auto src, int x, int y) { return window(src, x, y, k / 2); });
            }
        }
    }
}

TEST(Median5x5, TakesPlanesOfAnySize) {
    // Calls the 5 x 5 filter directly, and here no size is left out.
    for (const test::Size s : test::kTrickySizes)
        expectMedians(median5x5Net, s, 256, [](auto src, int x, int y) { return window(src, x, y, 2); });
}

// A network of exchanges that finds the median of every pattern of two values finds every median. The order
// within a column doesn't matter, as columns are sorted first.
TEST(MedianFilter, FindsTheMedianOfEveryPatternOfTwoValues) {
    // A column of five can hold 0 to 5 ones, so five columns make 6^5 = 7776 = 216 * 36 patterns.
    // Each gets its own 5 x 5 tile.
    GuardedPlane<uint8_t> src(5 * 216, 5 * 36, 1), dst(5 * 216, 5 * 36, 2);
    for (int pattern = 0; pattern < 216 * 36; ++pattern) {
        const Plane<uint8_t> window = src.plane().window(pattern % 216 * 5, pattern / 216 * 5, 5, 5);
        // The digits of the pattern in base 6 are the numbers of ones per column. Pattern 8 has
        // the digits 2 and 1, so column 0 gets two ones at the top, column 1 gets one, and the
        // rest none.
        for (int x = 0, rest = pattern; x < 5; ++x, rest /= 6) {
            for (int y = 0; y < 5; ++y) window.at(x, y) = y < rest % 6;
        }
    }
    ASSERT_EQ(medianFilter(nullptr, src, dst, 5), Status::ok);
    for (int pattern = 0; pattern < 216 * 36; ++pattern) {
        int ones = 0;
        for (int x = 0, rest = pattern; x < 5; ++x, rest /= 6) ones += rest % 6;
        // Only the tile's centre has a window that matches the tile exactly. The median of 25
        // values is the 13th, so it is 1 from 13 ones on.
        ASSERT_EQ(dst.plane().at(pattern % 216 * 5 + 2, pattern / 216 * 5 + 2), ones > 12) << pattern;
    }
}

TEST(MedianFilter, RefusesWindowsWithoutACentreOrTooLarge) {
    Pool pool;
    GuardedPlane<uint8_t> src(9, 4), dst(9, 4, 2);
    const auto before = dst.pixels();
    // 0, -1 and 4 have no centre. 11 is odd, but its radius of 5 is more than the 4 rows of the
    // plane.
    for (const int k : {0, -1, 4, 11}) {
        EXPECT_EQ(medianFilter(nullptr, src, dst, k), Status::invalid) << k;
        EXPECT_EQ(medianFilter(pool, src, dst, k), Status::invalid) << k;
    }
    EXPECT_EQ(dst.pixels(), before);
}

TEST(Median3x3, KeepsInterleavedChannelsApart) {
    for (const int channels : {2, 3, 4, 6}) {
        const auto filter = [&](auto... planes) {
            channels == 2 ? median3x3Interleaved2(planes...) : median3x3MultiChannel(planes..., channels);
        };
        expectMedians(filter, {33 * channels, 9}, 256, [&](auto src, int x, int y) {
            std::vector<uint8_t> all;
            for (int j = -1; j <= 1; ++j) {
                for (int i = -1; i <= 1; ++i) {
                    // Clamps whole pixels and adds the channel afterwards. Clamping bytes would
                    // mix channels at the border. With three channels, byte 4 is channel 1 of
                    // pixel 1, and its neighbours in the row are bytes 1 and 7.
                    const int pixel = std::clamp(x / channels + i, 0, 32);
                    all.push_back(
                        src.at(pixel * channels + x % channels, std::clamp(y + j, 0, src.height - 1)));
                }
            }
            return all;
        });
    }
}

// Reflects about the border pixel without repeating it: -1 becomes 1, and count becomes count - 2.
// The final clamp is for very small planes: with count = 1, index -1 turns into 1, then -1, and
// ends at 0.
int mirror(int i, int count) {
    if (i < 0) i = -i;
    if (i >= count) i = 2 * count - 2 - i;
    return std::clamp(i, 0, count - 1);
}

TEST(NeighbourPass, TakesTheMedianOfTheCrossOrOfThree) {
    for (const test::Size s : test::kTrickySizes) {
        const auto at = [](auto src, int x, int y) {
            return src.at(mirror(x, src.width), mirror(y, src.height));
        };
        expectMedians(u8NeighbourPassMT, s, 256, [&](auto src, int x, int y) {
            return std::vector{at(src, x, y), at(src, x - 1, y), at(src, x + 1, y), at(src, x, y - 1),
                               at(src, x, y + 1)};
        });
        expectMedians(u8NeighbourPassMT2, s, 256, [&](auto src, int x, int y) {
            // To the right the border is repeated, but downwards it is mirrored, so the last row
            // looks at the row above. In the last column the pixel counts twice among three values
            // and is therefore its own median.
            const int right = std::min(x + 1, src.width - 1);
            return std::vector{src.at(x, y), src.at(right, y), at(src, x, y + 1)};
        });
    }
}

}  // namespace
}  // namespace tov
