/*
 * Puts small images through the toolkit's conversions, resizing and level tables, with and without
 * a thread pool. The pool matters for the result and not just the speed: with one, colours must
 * match the picture library byte for byte, and without one they must match the formulas written
 * out in the test. Format pairs that can't be handled and sizes that differ are checked by their
 * error codes.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "api/portrait_light/bitmap.h"
#include "support/pools.h"
#include "tovalin/toolkit/bitmap.h"
#include "tovalin/toolkit/color.h"

namespace tov {
namespace {

using Image = __tag_PXFR_OFFSCREEN;
using test::Bitmap;
using test::grey;
using test::GuardedPlane;

TEST(BitmapConvert, EveryPairThereAndBack) {
    const test::Pool pool;
    Bitmap colour(TOV_BGR888, 22, 14);
    for (int y = 0; y < 14; ++y) {
        // The two chroma formats keep one colour per 2 x 2 pixels, so equal blocks lose nothing on
        // the way and come back within 3 levels. The steps stay within a byte: blue ends at 150,
        // green at 150 and red at 120.
        for (int x = 0; x < 22; ++x) {  // a colour for each 2 x 2 block
            colour.at(0, 3 * x, y) = static_cast<uint8_t>(60 + x / 2 * 9);
            colour.at(0, 3 * x + 1, y) = static_cast<uint8_t>(90 + y / 2 * 10);
            colour.at(0, 3 * x + 2, y) = static_cast<uint8_t>(200 - x / 2 * 8);
        }
    }
    for (const uint32_t first : {TOV_NV12, TOV_NV21}) {
        Bitmap a(first, 22, 14), b(first == TOV_NV12 ? TOV_NV21 : TOV_NV12, 22, 14), back(TOV_BGR888, 22, 14);
        ASSERT_EQ(bitmapColorConvert_MT(nullptr, pool, &colour, &a), TOV_OK);
        ASSERT_EQ(bitmapColorConvert_MT(nullptr, nullptr, &a, &b), TOV_OK);
        // The same sample sits one byte further on, because the two formats store the chroma pair
        // in opposite order.
        EXPECT_EQ(a.at(1, 6, 3), b.at(1, 7, 3));
        // The first block is mostly red, 200 against 90 and 60, so its red difference must lie
        // above the neutral 128. That byte comes second in NV12 and first in NV21.
        const int redness = a.at(1, first == TOV_NV12 ? 1 : 0, 0);
        EXPECT_GT(redness, 128);
        for (const Image* const yuv : {&a, &b}) {
            ASSERT_EQ(bitmapColorConvert_MT(nullptr, pool, yuv, &back), TOV_OK);
            for (int y = 0; y < 14; ++y) {
                for (int x = 0; x < 66; ++x)
                    ASSERT_NEAR(back.at(0, x, y), colour.at(0, x, y), 3) << x << ", " << y;
            }
        }
    }
    // With threads, the picture library's arithmetic.
    Bitmap expected(TOV_NV21, 22, 14), threaded(TOV_NV21, 22, 14);
    ASSERT_EQ(qcvColorCvt(&colour, &expected, 255), 0);
    ASSERT_EQ(bitmapColorConvert_MT(nullptr, pool, &colour, &threaded), TOV_OK);
    for (int y = 0; y < 14; ++y) {
        // Even y compares a brightness row and odd y a chroma row, both numbered y / 2, so one
        // loop covers both planes.
        for (int x = 0; x < 22; ++x) EXPECT_EQ(threaded.at(y % 2, x, y / 2), expected.at(y % 2, x, y / 2));
    }
    Bitmap map(TOV_GRAY8, 22, 14), larger(TOV_NV21, 22, 15);
    EXPECT_EQ(bitmapColorConvert_MT(nullptr, pool, &colour, &map), TOV_UNSUPPORTED);
    EXPECT_EQ(bitmapColorConvert_MT(nullptr, pool, &colour, &larger), TOV_INVALID);
}

/// Without a pool there are two formulas of its own, and the first one is coarser in whole eights of columns.
TEST(BitmapConvert, CalculatesByItselfWithoutAPool) {
    // The odd size leaves two whole eights of columns and a rest. The last column and row have no
    // full 2 x 2 block, so the loops below stop at 22 and 6.
    constexpr int kWidth = 23, kHeight = 7;
    Bitmap yuv(TOV_NV21, kWidth, kHeight), colour(TOV_BGR888, kWidth, kHeight);
    std::mt19937 random(4);
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) yuv.at(0, x, y) = static_cast<uint8_t>(random());
        for (int x = 0; x + 1 < kWidth; ++x) yuv.at(1, x, y / 2) = static_cast<uint8_t>(random());
    }
    ASSERT_EQ(bitmapColorConvert_MT(nullptr, nullptr, &yuv, &colour), TOV_OK);
    for (int y = 0; y < 6; ++y) {
        for (int x = 0; x < 22; ++x) {
            // Both pixels of a pair share its chroma bytes: columns 4 and 5 take v from byte 4 and
            // u from byte 5.
            const int l = yuv.at(0, x, y), v = yuv.at(1, x & ~1, y / 2) - 128,
                      u = yuv.at(1, x | 1, y / 2) - 128;
            // Eight bits of fraction, simply cut off, against fourteen bits with half a unit
            // added. For l = 100 and u = 1 blue is 26054 >> 8 = 101 here, but 102 in the fine
            // formula.
            const int coarse[] = {(256 * l + 454 * u) >> 8, (256 * l - 88 * u - 183 * v) >> 8,
                                  (256 * l + 359 * v) >> 8};
            const int fine[] = {(16384 * l + 29049 * u + 8192) >> 14,
                                (16384 * l - 5636 * u - 11698 * v + 8192) >> 14,
                                (16384 * l + 22987 * v + 8192) >> 14};
            for (int i = 0; i < 3; ++i)
                ASSERT_EQ(colour.at(0, 3 * x + i, y), std::clamp((x < 16 ? coarse : fine)[i], 0, 255))
                    << x << ", " << y << ", " << i;
        }
    }

    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < 3 * kWidth; ++x) colour.at(0, x, y) = static_cast<uint8_t>(random());
    ASSERT_EQ(bitmapColorConvert_MT(nullptr, nullptr, &colour, &yuv), TOV_OK);
    for (int y = 0; y < 6; y += 2) {
        for (int x = 0; x < 22; x += 2) {
            // Four times the neutral 128, one for each pixel of the block, so that v >> 2 gives
            // the mean with the offset included.
            int v = 512, u = 512;
            for (int i = 0; i < 4; ++i) {
                const int px = x + i % 2, py = y + i / 2;
                const auto at = [&](int c) { return int{colour.at(0, 3 * px + c, py)}; };
                // The weights add up to 16384, so white stays 255 and a grey pixel keeps its
                // level.
                const int l = (9617 * at(1) + 4899 * at(2) + 1868 * at(0) + 8192) >> 14;
                ASSERT_EQ(yuv.at(0, px, py), l);
                // Each pixel's difference is rounded before it is added; rounding only the sum
                // would give other results.
                v += (11682 * (at(2) - l) + 8192) >> 14;
                u += (9241 * (at(0) - l) + 8192) >> 14;
            }
            // The limit is needed: a pure red block has l = 76 and adds 128 per pixel, so v is
            // 1024 and v >> 2 is 256.
            ASSERT_EQ(yuv.at(1, x, y / 2), std::clamp(v >> 2, 0, 255));
            ASSERT_EQ(yuv.at(1, x + 1, y / 2), std::clamp(u >> 2, 0, 255));
        }
    }
}

TEST(BitmapConvert, ResizesEveryFormat) {
    const test::Pool pool;
    for (const uint32_t format : {TOV_GRAY8, TOV_BGR888, TOV_NV12, TOV_NV21}) {
        Bitmap src(format, 30, 20), dst(format, 46, 50);
        // An even picture must stay even at any size, so the last rows alone show whether the
        // whole target was filled.
        bitmapSetValue(&src, 77);
        ASSERT_EQ(bitmapResize_MT(nullptr, pool, &src, &dst), TOV_OK) << std::hex << format;
        EXPECT_EQ(dst.at(0, 45, 49), 77);
        // Only the formats with separate chroma have a second plane; its last row is 24, half of
        // the 50 rows.
        if (dst->planes[1]) {
            EXPECT_EQ(dst.at(1, 45, 24), 77);
        }
    }
    Bitmap map(TOV_GRAY8, 30, 20), colour(TOV_BGR888, 30, 20), yuyv(TOV_YUYV, 30, 20);
    EXPECT_EQ(bitmapResize_MT(nullptr, pool, &colour, &map), TOV_UNSUPPORTED);
    EXPECT_EQ(bitmapResize_MT(nullptr, pool, &yuyv, &yuyv), TOV_UNSUPPORTED);
}

TEST(BitmapConvert, TablesReachEveryRow) {
    const test::Pool pool;
    uint8_t invert[256];
    // No level maps to itself, as 255 is odd, so a pixel that was skipped is certain to show.
    for (int i = 0; i < 256; ++i) invert[i] = static_cast<uint8_t>(255 - i);
    for (const test::Size s : test::kTrickySizes) {
        GuardedPlane<uint8_t> map(s.width, s.height);
        // Taken before the call, because the table is applied in place.
        auto expected = map.pixels();
        for (uint8_t& v : expected) v = static_cast<uint8_t>(255 - v);
        const Image image = grey(map);
        ASSERT_EQ(bitmapAdjust_Table_MT(nullptr, pool, &image, invert), TOV_OK);
        EXPECT_EQ(map.pixels(), expected);
    }
}

}  // namespace
}  // namespace tov
