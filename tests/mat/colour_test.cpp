/*
 * Checks single-pixel conversions against known values and full products, then whole images by
 * converting there and back within a tolerance of 2 per channel. The image test runs its
 * converters in a fixed order, because it swaps the chroma pairs in place halfway through.
 */
#include "mat/colour.h"

#include <cstdlib>

#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

bool same(Bgr a, Bgr b) { return a.b == b.b && a.g == b.g && a.r == b.r; }

TEST(Colour, KnownPixels) {
    EXPECT_TRUE(same(yuvPixelToBgr(255, 128, 128), {255, 255, 255}));
    // V is 127 above neutral, so red passes 255 and is clamped, while green falls by about 90.7 to
    // 37.
    EXPECT_TRUE(same(yuvPixelToBgr(128, 128, 255), {128, 37, 255}));
    EXPECT_TRUE(same(yuvPixelToBgr(0, 0, 0), {0, 135, 0}));
    // Hue is stored in b, in steps of two degrees, saturation in g and value in r. For b, g, r =
    // 10, 20, 30 the range is 20, so saturation is 20 * 255 / 30 = 170 and hue is 30 degrees,
    // stored as 15.
    const struct {
        Bgr colour, hsv;
    } cases[] = {{{0, 0, 255}, {0, 255, 255}},    {{0, 255, 0}, {60, 255, 255}},
                 {{255, 0, 0}, {120, 255, 255}},  {{255, 0, 255}, {150, 255, 255}},
                 {{100, 100, 100}, {0, 0, 100}},  {{10, 20, 30}, {15, 170, 30}},
                 {{40, 200, 90}, {51, 204, 200}}, {{200, 90, 40}, {111, 204, 200}}};
    for (const auto& c : cases) {
        Bgr in = c.colour, out{};
        hsvFixedPoint(nullptr, {&in, 1, 1, 3}, {&out, 1, 1, 3});
        EXPECT_TRUE(same(out, c.hsv)) << int{out.b} << " " << int{out.g} << " " << int{out.r};
    }
}

TEST(Colour, SplitFactorsGiveTheFullProducts) {
    for (const int y : {0, 1, 127, 200, 255}) {
        // One counter runs through all 65536 pairs of U and V. Luma carries 14 fraction bits plus
        // a half for rounding, and the sums stay far within an int.
        for (int i = 0; i < 65536; ++i) {
            const int u = i % 256 - 128, v = i / 256 - 128, luma = y * 16384 + 8192;
            const Bgr expected = {clampU8((luma + 29049 * u) >> 14),
                                  clampU8((luma - 11698 * v - 5636 * u) >> 14),
                                  clampU8((luma + 22987 * v) >> 14)};
            ASSERT_TRUE(same(yuvPixelToBgr(y, u + 128, v + 128), expected)) << y << " " << u << " " << v;
        }
    }
}

TEST(Colour, ComesBackFromLumaAndChroma) {
    test::Pool pool;
    constexpr int kWidth = 1067;  // rows are converted in pieces of 512 pixels
    GuardedPlane<Bgr> src(kWidth, 23), back(kWidth, 23, 2), blocks(kWidth, 23, 3);
    GuardedPlane<uint8_t> luma(kWidth, 23, 4);
    // Half of 1067 x 23 rounds down to 533 x 11 pairs, which leaves the last column and row
    // without chroma; the last comparison leaves them out.
    GuardedPlane<ChromaPair> full(kWidth, 23, 5), half(kWidth / 2, 11, 6);
    for (int y = 0; y < 23; ++y) {
        for (int x = 0; x < kWidth; ++x) {  // colours that no step clamps, alike in 2 x 2 blocks
            // Colours are equal within each 2 x 2 block, so halving the chroma loses nothing and
            // the same tolerance holds.
            const int k = x / 2 + 7 * (y / 2);
            src.plane().at(x, y) = {static_cast<uint8_t>(90 + k % 50), static_cast<uint8_t>(100 + k % 37),
                                    static_cast<uint8_t>(80 + k % 61)};
        }
    }
    const auto expectClose = [&](GuardedPlane<Bgr>& got, int width, int height) {
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                const Bgr a = src.plane().at(x, y), b = got.plane().at(x, y);
                ASSERT_LE(std::abs(a.b - b.b), 2);
                ASSERT_LE(std::abs(a.g - b.g), 2);
                ASSERT_LE(std::abs(a.r - b.r), 2);
            }
        }
    };
    convertBgrToYuvFullChroma(pool, src, luma, full);
    for (const auto convert : {convertYuvToBgr, convertYuvToBgrV2}) {
        back.fill({});
        convert(pool, luma, full, back);
        expectClose(back, kWidth, 23);
    }
    GuardedPlane<Bgr> part(kWidth, 23, 7);
    part.fill({});
    convertYuvToBgrRows(luma, full, part, 5, 9);
    for (int y = 0; y < 23; ++y) {
        // The end row is exclusive: rows 5 to 8 are written and the others stay zero. At this
        // point back holds the result of the last converter in the loop.
        const Bgr expected = y >= 5 && y < 9 ? back.plane().at(3, y) : Bgr{};
        EXPECT_TRUE(same(part.plane().at(3, y), expected)) << y;
    }
    // The next converter expects the pairs in the opposite order. From here on full no longer
    // suits the converters used above.
    swapChromaPairs(pool, full);
    convertYuvUvToBgr(pool, luma, full, back);
    expectClose(back, kWidth, 23);
    convertBgrToNv21Q14(pool, src, luma, half);
    convertNv21ToBgrQ14(pool, luma, half, blocks);
    expectClose(blocks, kWidth - 1, 22);
}

}  // namespace
}  // namespace tov
