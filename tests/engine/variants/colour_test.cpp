/*
 * Compares the colour conversions with the same sums written out pixel by pixel, with weights in
 * units of 1/16384. Chroma comes either as interleaved rows shared by two by two pixels or as one
 * pair for each pixel. The way back to gray has a test of its own.
 */
#include "engine/variants/colour.h"

#include <algorithm>
#include <cmath>

#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

// Rounds to nearest and clamps to a byte. Luma 100 with u = 10 gives blue (1638400 + 290490 +
// 8192) / 16384 = 118.2, so 118.
int q14(int sum) { return std::clamp(static_cast<int>(std::floor((sum + 8192) / 16384.0)), 0, 255); }

TEST(MatcherColour, FillsOddEdgesToo) {
    test::Pool pool;
    for (const test::Size s : test::kTrickySizes) {
        // With and without a chroma row for an odd last row; the rows of an odd width end with a V.
        for (const int chromaRows : {(s.height + 1) / 2, std::max(s.height / 2, 1)}) {
            GuardedPlane<uint8_t> luma(s.width, s.height, 1), chroma(s.width, chromaRows, 2);
            GuardedPlane<Bgr> bgr(s.width, s.height, 3);
            yuv420ToBgrMT(pool, luma, chroma, bgr);
            for (int y = 0; y < s.height; ++y) {
                for (int x = 0; x < s.width; ++x) {
                    // V stands at the even column and U after it. A last luma row without chroma
                    // of its own takes the last chroma row: with 5 rows and 2 chroma rows, y = 4
                    // reads row 1.
                    const int even = x / 2 * 2, row = std::min(y / 2, chromaRows - 1);
                    // In an odd width the last V has no U behind it, so the U of the pair before
                    // serves: column 3 for x = 4 in a width of 5. A width of 1 has no U at all,
                    // and u counts as 0.
                    const int odd = even + 1 < s.width ? even + 1 : even - 1;
                    const int l = 16384 * luma.plane().at(x, y), v = chroma.plane().at(even, row) - 128;
                    const int u = odd < 0 ? 0 : chroma.plane().at(odd, row) - 128;
                    const Bgr p = bgr.plane().at(x, y);
                    ASSERT_EQ(p.b, q14(l + 29049 * u)) << x << ", " << y;
                    ASSERT_EQ(p.g, q14(l - 5636 * u - 11698 * v)) << x << ", " << y;
                    ASSERT_EQ(p.r, q14(l + 22987 * v)) << x << ", " << y;
                }
            }
        }
    }
}

TEST(MatcherColour, TakesAPairForEveryPixelToo) {
    test::Pool pool;
    GuardedPlane<uint8_t> luma(67, 23, 1);
    GuardedPlane<ChromaPair> chroma(67, 23, 2);
    GuardedPlane<Bgr> bgr(67, 23, 3);
    colourConvertMT(pool, luma, chroma, bgr);
    for (int y = 0; y < 23; ++y) {
        for (int x = 0; x < 67; ++x) {
            const int l = luma.plane().at(x, y), u = chroma.plane().at(x, y).u, v = chroma.plane().at(x, y).v;
            // The single-pixel function must agree with the whole-image one.
            for (const Bgr p : {bgr.plane().at(x, y), yuvToRgbPixel(l, u, v)}) {
                ASSERT_EQ(p.b, q14(16384 * l + 29049 * (u - 128))) << x << ", " << y;
                ASSERT_EQ(p.g, q14(16384 * l - 5636 * (u - 128) - 11698 * (v - 128))) << x << ", " << y;
                ASSERT_EQ(p.r, q14(16384 * l + 22987 * (v - 128))) << x << ", " << y;
            }
        }
    }
}

TEST(MatcherColour, BecomesGray) {
    test::Pool pool;
    for (const test::Size s : test::kTrickySizes) {
        GuardedPlane<Bgr> bgr(s.width, s.height, 1);
        GuardedPlane<uint8_t> gray(s.width, s.height, 2);
        // The gray weights add up to exactly 16384, so white has to stay 255.
        bgr.plane().at(0, 0) = {255, 255, 255};
        rgbToGrayMT(pool, bgr, gray);
        EXPECT_EQ(gray.plane().at(0, 0), 255);
        for (int y = 0; y < s.height; ++y) {
            for (int x = 0; x < s.width; ++x) {
                const Bgr p = bgr.plane().at(x, y);
                ASSERT_EQ(gray.plane().at(x, y), q14(1868 * p.b + 9617 * p.g + 4899 * p.r)) << x << ", " << y;
            }
        }
    }
}

}  // namespace
}  // namespace tov
