/*
 * Checks the 3x3 and 5x5 filters and the threshold on byte pictures without row gaps, mostly by
 * working out the expected value of each pixel in plain code. The direct filters and the
 * morphology go through a helper that guards the end of the output and hands back the result,
 * which is then compared pixel by pixel. The separable filters and the threshold are held against
 * numbers written out by hand. What happens at the border differs from group to group: copied
 * pixels, a smaller window, or one pass fewer.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <numeric>

#include "support/guarded_plane.h"
#include "tovalin/toolkit/filter.h"

namespace tov {
namespace {

using test::GuardedPlane;
using Picture = std::vector<uint8_t>;

// The tests index the result as y * width + x and pass the width as pitch, so the picture has to
// come without row gaps.
Picture noise(int width, int height) {
    GuardedPlane<uint8_t> random(width, height, 5);
    return random.pixels();
}

/// The nine samples around a pixel, row by row.
std::array<int, 9> around(const Picture& p, int width, int x, int y) {
    // Index i runs through the offsets row by row: i = 0 is (x - 1, y - 1), i = 4 the pixel
    // itself, i = 8 is (x + 1, y + 1). There is no clamping, so the caller must keep to pixels
    // that have all eight neighbours.
    std::array<int, 9> nine{};
    for (int i = 0; i < 9; ++i)
        nine[static_cast<size_t>(i)] = p[static_cast<size_t>((y + i / 3 - 1) * width + x + i % 3 - 1)];
    return nine;
}

/// Runs a filter with guard bytes behind its output and in place of the row gaps that it can't have.
template <class Filter>
Picture run(const Picture& src, Filter filter) {
    // The 32 extra bytes lie directly behind the last pixel. A filter that stores whole vectors
    // past the end changes some of them, and the count below then falls short of 32.
    Picture dst(src.size() + 32, 0xA5);
    EXPECT_EQ(filter(src.data(), dst.data()), 0);
    EXPECT_EQ(std::count(dst.end() - 32, dst.end(), 0xA5), 32);
    // The guard is cut off again so that callers can compare the result with a picture of the
    // source's size.
    dst.resize(src.size());
    return dst;
}

TEST(DirectFilters, EqualTheirFormulasAndCopyTheBorder) {
    const std::function<int(std::array<int, 9>)> mean = [](auto n) {
        // The weight 28/256 is a little less than 1/9, so even a flat area gets darker: nine
        // samples of 255 give 2295 * 28 / 256 = 251.
        return std::accumulate(n.begin(), n.end(), 0) * 28 / 256;
    };
    // The samples arrive by value, so sorting them leaves the caller's array alone; the fifth of
    // nine is the median.
    const std::function<int(std::array<int, 9>)> median = [](auto n) {
        std::sort(n.begin(), n.end());
        return n[4];
    };
    const std::function<int(std::array<int, 9>)> sobel = [](auto n) {
        // Right column minus left, and below it upper row minus lower, each with the middle sample
        // counted twice. For a step from 0 to 255 at the right column gx is 1020 and gy is 0; half
        // of that is 510, which the limit brings down to 255.
        const int gx = n[2] + 2 * n[5] + n[8] - n[0] - 2 * n[3] - n[6];
        const int gy = n[0] + 2 * n[1] + n[2] - n[6] - 2 * n[7] - n[8];
        return std::min((std::abs(gx) + std::abs(gy)) / 2, 255);
    };
    // With a width of 2 every pixel is border, 3 x 3 has a single inner pixel, and 67 leaves a
    // remainder for loops that take 8 or 16 pixels at a time.
    for (const test::Size s : {test::Size{2, 2}, {2, 5}, {3, 3}, {40, 9}, {67, 5}}) {
        const Picture src = noise(s.width, s.height);
        // This filter also takes two pitches, so it needs its own wrapper to fit the two-pointer
        // form that the helper calls.
        const auto box = [&](const uint8_t* from, uint8_t* to) {
            return qcvFilterBox3x3u8_2D(from, to, s.width, s.height, s.width, s.width);
        };
        const auto withSize = [&](auto filter) {
            return
                [&, filter](const uint8_t* from, uint8_t* to) { return filter(from, to, s.width, s.height); };
        };
        const std::pair<Picture, decltype(mean)> results[] = {
            {run(src, box), mean},
            {run(src, withSize(qcvFilterMedian3x3u8)), median},
            {run(src, withSize(qcvFilterSobel3x3u8)), sobel},
        };
        for (const auto& [out, formula] : results) {
            for (int y = 0; y < s.height; ++y) {
                for (int x = 0; x < s.width; ++x) {
                    const auto at = static_cast<size_t>(y * s.width + x);
                    const bool border = x == 0 || y == 0 || x == s.width - 1 || y == s.height - 1;
                    // The formula is evaluated for inner pixels only; on the border it would read
                    // outside the picture, and there the filters must hand the source pixel
                    // through.
                    ASSERT_EQ(out[at], border ? src[at] : formula(around(src, s.width, x, y)))
                        << s.width << " x " << s.height << ", at " << x << ", " << y;
                }
            }
        }
    }
}

TEST(Morphology, TakesTheExtremeOfTheNeighboursInTheImage) {
    for (const test::Size s : {test::Size{2, 2}, {3, 4}, {50, 7}}) {
        for (const bool grow : {true, false}) {
            const auto filter = grow ? qcvFilterDilate3x3u8 : qcvFilterErode3x3u8;
            Picture src = noise(s.width, s.height), tmp(src.size());
            const Picture out = run(src, [&](const uint8_t* from, uint8_t* to) {
                return filter(from, to, tmp.data(), s.width, s.height);
            });
            for (int y = 0; y < s.height; ++y) {
                for (int x = 0; x < s.width; ++x) {
                    // The start value is neutral for its operation: 0 can't win a maximum and 255
                    // can't win a minimum.
                    int expected = grow ? 0 : 255;
                    // The window is cut at the edges instead of the border being copied, so a
                    // corner takes its extreme from four pixels and an edge pixel from six, or
                    // fewer in very small pictures.
                    for (int j = std::max(y - 1, 0); j <= std::min(y + 1, s.height - 1); ++j) {
                        for (int i = std::max(x - 1, 0); i <= std::min(x + 1, s.width - 1); ++i) {
                            const int v = src[static_cast<size_t>(j * s.width + i)];
                            expected = grow ? std::max(expected, v) : std::min(expected, v);
                        }
                    }
                    ASSERT_EQ(out[static_cast<size_t>(y * s.width + x)], expected) << x << ", " << y;
                }
            }
            // This overwrites the source, so it has to come after the comparison above, which
            // still reads it. The result must match the one written to a separate buffer.
            ASSERT_EQ(filter(src.data(), src.data(), tmp.data(), s.width, s.height), 0);
            EXPECT_EQ(src, out) << "in place";
        }
    }
}

TEST(SeparableFilters, LoseOnePassAtTheBorder) {
    // Each pass rounds a flat 100 down by one level. The corner gets neither pass and stays 100,
    // the top row and the left column get one and end at 99, and the inner pixel at index 8, which
    // is (1, 1), gets both and ends at 98.
    Picture flat(7 * 6, 100), tmp(flat.size());
    ASSERT_EQ(qcvFilterBox3x3u8(flat.data(), flat.data(), tmp.data(), 7, 6), 0);
    EXPECT_EQ(flat[0], 100);
    EXPECT_EQ(flat[3], 99);
    EXPECT_EQ(flat[7], 99);
    EXPECT_EQ(flat[8], 98);

    Picture dot(9 * 9, 0);
    // A single bright pixel spreads into the filter's own weights. The numbers agree with 1, 4, 6,
    // 4, 1 over 16, cut off after each pass: 255 * 6 / 16 = 95, and then 95 * 6 / 16 = 35, 95 * 4
    // / 16 = 23 and 95 / 16 = 5.
    dot[4 * 9 + 4] = 255;
    tmp.resize(dot.size());
    ASSERT_EQ(qcvFilterGaussian5x5u8(dot.data(), dot.data(), tmp.data(), 9, 9), 0);
    const Picture middleRow(dot.begin() + 36, dot.begin() + 45);
    EXPECT_EQ(middleRow, (Picture{0, 0, 5, 23, 35, 23, 5, 0, 0}));
    // Two rows above the dot stands the same 5 as two columns beside it, so both directions use
    // the same weights.
    EXPECT_EQ(dot[2 * 9 + 4], 5);

    // Both sides are shorter than the five samples a pass needs, so neither pass applies and the
    // picture comes back unchanged.
    Picture narrow = noise(4, 3);
    const Picture before = narrow;
    ASSERT_EQ(qcvFilterGaussian5x5u8(narrow.data(), narrow.data(), tmp.data(), 4, 3), 0);
    EXPECT_EQ(narrow, before);
}

TEST(Threshold, CoversWholeRowsAndExcludesItself) {
    // Two rows of pitch 3 but width 2. The last byte, 129, lies beyond the width and still becomes
    // 255, so the filter works on the pitch and the output needs room for full rows. The 128
    // equals the threshold and gives 0.
    const Picture src{0, 1, 128, 255, 254, 129};
    Picture dst(6);
    ASSERT_EQ(qcvFilterThresholdu8(src.data(), dst.data(), 128, 2, 2, 3), 0);
    EXPECT_EQ(dst, (Picture{0, 0, 0, 255, 255, 255}));
    // 256 is above what a byte can hold and is refused with -2.
    EXPECT_EQ(qcvFilterThresholdu8(src.data(), dst.data(), 256, 2, 2, 3), -2);
}

}  // namespace
}  // namespace tov
