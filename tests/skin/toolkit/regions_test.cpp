/*
 * Draws small masks and pictures pixel by pixel, runs calls that close, filter, erase or extend
 * regions on them, and compares single pixels or the number of pixels still set. Many of the calls
 * change the mask in place, so a test either draws it again or goes on from the result of the call
 * before. A randomised test feeds in sizes down to 1 by 1 and faces that may lie outside the
 * image.
 */
#include "tovalin/toolkit/skin_regions.h"

#include <gtest/gtest.h>

#include "pictures.h"

namespace tov::test {
namespace {

// Stops at the width, so padding at the end of a row is not counted.
int count(const OwnImage& mask, int value = 255) {
    int n = 0;
    for (int64_t y = 0; y < mask->height; ++y)
        n += static_cast<int>(std::count(mask->rows[y], mask->rows[y] + mask->width, value));
    return n;
}

TEST(SkinRegions, GapsCloseAndEdgesStay) {
    const OwnImage mask(nullptr, 24, 20);
    // Rows 6 to 13 are set except for the gap, which starts at column 10. Closing with radius 1
    // reaches one column from each side, so it bridges columns 10 and 11 but leaves the middle of
    // three open.
    const auto bar = [&](int gap) {
        fill(mask, [=](int x, int y) { return y >= 6 && y < 14 && (x < 10 || x >= 10 + gap) ? 255 : 0; });
    };
    bar(2);
    ASSERT_EQ(kfvideomskd_CloseOperation3(nullptr, mask.get(), 1), 0);
    EXPECT_EQ(mask->rows[9][10], 255);
    EXPECT_EQ(mask->rows[9][11], 255);
    EXPECT_EQ(mask->rows[5][5], 0);
    bar(3);
    ASSERT_EQ(kfvideomskd_CloseOperation3(nullptr, mask.get(), 1), 0);
    EXPECT_EQ(mask->rows[9][11], 0);
    bar(2);
    // Radius 2 takes rows 6 and 7 off the top, and row 8 becomes the edge; dilating by 2 brings
    // row 6 back.
    ASSERT_EQ(kfvideomskd_Erosion_cross(nullptr, mask.get(), 2), 0);
    EXPECT_EQ(mask->rows[7][5], 0);
    EXPECT_EQ(mask->rows[8][5], 255);
    ASSERT_EQ(kfvideomskd_Dilate_cross(nullptr, mask.get(), 2), 0);
    EXPECT_EQ(mask->rows[6][5], 255);
    bar(1);
    ASSERT_EQ(kfvideomskd_SmoothBinaryImg(nullptr, mask.get(), 2, 1, 100, 130), 0);
    EXPECT_EQ(mask->rows[9][10], 255);
}

TEST(SkinRegions, MeansAndDistances) {
    const OwnImage image(nullptr, 9, 9), distance(nullptr, 9, 9, 32);
    fill(image, [](int, int) { return 90; });
    ASSERT_EQ(kfvideomskd_AverageFilter_Fast(nullptr, image.get(), 1), 0);
    EXPECT_EQ(image->rows[1][1], 89);  // the reciprocal is rounded down
    EXPECT_EQ(image->rows[0][4], 90);
    // A block over columns and rows 2 to 6. Its outermost pixels count as 0, the inside is
    // negative and the outside positive, measured in steps along rows and columns: 0, 0 is 2 + 2 =
    // 4 away from the corner at 2, 2.
    fill(image, [](int x, int y) { return x >= 2 && x < 7 && y >= 2 && y < 7 ? 255 : 0; });
    ASSERT_EQ(kfvideomskd_CalcSignedDistance(image.get(), distance.get(), 255), 0);
    const auto d = skin::wordsOf(*distance);
    EXPECT_EQ(d.at(4, 4), -2);
    EXPECT_EQ(d.at(2, 5), 0);
    EXPECT_EQ(d.at(1, 5), 1);
    EXPECT_EQ(d.at(0, 0), 4);
}

TEST(SkinRegions, ShortLinesGo) {
    const OwnImage mask(nullptr, 30, 20);
    const auto draw = [&] {
        fill(mask, [](int x, int y) {
            return (y == 2 && x >= 3 && x < 6) || (y == 15 && x >= 12 && x < 15) || (y == 5 && x == 20) ||
                           (x >= 8 && x < 16 && y >= 7 && y < 13) || (y == 2 && x >= 27)
                       ? 255
                       : 0;
        });
    };
    const int32_t band[] = {10, 12, 18};
    draw();
    ASSERT_EQ(kfvideomskd_Line_Erase(mask.get(), band, 4), 0);
    EXPECT_EQ(mask->rows[2][4], 0);
    EXPECT_EQ(mask->rows[5][20], 0);
    EXPECT_EQ(mask->rows[9][9], 255);
    draw();
    ASSERT_EQ(kfvideomskd_Line_Erase2(mask.get(), 5), 0);
    EXPECT_EQ(count(mask), 8 * 6);
    const __tag_rect face{};
    draw();
    ASSERT_EQ(kfvideomskd_Line_Erase_X(mask.get(), &face, 3), 0);
    // With 3 as the limit the three dashes stay, 3 * 3 = 9 pixels, and only the dot at 20, 5 goes.
    EXPECT_EQ(count(mask), 48 + 9);
}

TEST(SkinRegions, TheFaceStaysWhicheverWayItIsTurned) {
    // A face, its neck below a collar, a hand beside them; seen upright.
    const auto scene = [](int x, int y) {
        const bool face = x >= 30 && x < 60 && y >= 20 && y < 55,
                   neck = x >= 38 && x < 52 && y >= 56 && y < 65,
                   hand = x >= 75 && x < 90 && y >= 30 && y < 50;
        return face || neck || hand ? 255 : 0;
    };
    // The upright rectangle after each quarter turn of the 100 by 100 image: x, y becomes y, 99 -
    // x, so columns 28 to 62 turn into rows 37 to 71.
    const __tag_rect rects[] = {{28, 18, 62, 56}, {18, 37, 56, 71}, {37, 43, 71, 81}, {43, 28, 81, 62}};
    for (int turn = 0; turn < 4; ++turn) {
        const OwnImage mask(nullptr, 100, 100);
        fill(mask, [&](int x, int y) {
            __tag_point p{x, y};
            kfvideomskd_RotatePts(90 * turn, 100, 100, &p, 1);
            return scene(p.x, p.y);
        });
        const MskdFaceFeat face{rects[turn], 90 * turn, 0, nullptr};
        // The first call drops the hand; the second, with 0, goes on from that result and drops
        // the neck as well.
        ASSERT_EQ(kfvideomskd_Region_Filter(nullptr, mask.get(), 1, 3, &face), 0);
        EXPECT_EQ(count(mask), 30 * 35 + 14 * 9) << turn;
        ASSERT_EQ(kfvideomskd_Region_Filter(nullptr, mask.get(), 0, 3, &face), 0);
        EXPECT_EQ(count(mask), 30 * 35) << turn;
    }
}

TEST(SkinRegions, ForeignColoursLeaveTheMask) {
    const OwnImage image(nullptr, 40, 40, 8, 3), mask(nullptr, 40, 40);
    const auto isForeign = [](int x, int y) { return x > 30 && y > 33; };
    fillColour(image, [&](int x, int y) {
        const auto noise = static_cast<uint8_t>((x * 5 + y * 3) % 8);
        return isForeign(x, y) ? Bgr{250, 20, 20} : Bgr{static_cast<uint8_t>(100 + noise), 120, 180};
    });
    const int foreign = 9 * 6;
    const auto cleaned = [&](auto clean) {
        fill(mask, [](int, int) { return 255; });
        EXPECT_EQ(clean(), 0);
        // Whatever is no longer 255 counts as removed, out of 40 * 40 pixels.
        return 1600 - count(mask);
    };
    EXPECT_EQ(cleaned([&] { return kfvideomskd_RemoveReg_byGauss_BGR(image.get(), mask.get()); }), foreign);
    EXPECT_EQ(cleaned([&] { return kfvideomskd_RemoveRegion_ByGauss(image.get(), mask.get(), 1); }), foreign);
    EXPECT_EQ(cleaned([&] { return kfvideomskd_RemoveReg_byGauss_YUV(image.get(), mask.get(), 9); }), 1600);
    EXPECT_EQ(
        cleaned([&] { return kfvideomskd_RemoveRegion_ByHistgram(nullptr, image.get(), mask.get(), 3); }), 0);
    // Grows from the left 20 columns, 800 pixels, over all of the main colour, and has to stop at
    // the foreign corner.
    fill(mask, [&](int x, int y) { return x < 20 && !isForeign(x, y) ? 255 : 0; });
    ASSERT_EQ(kfvideomskd_ExtendRegion_ByHistgram(nullptr, image.get(), mask.get()), 0);
    EXPECT_EQ(count(mask), 1600 - foreign);
}

TEST(SkinRegions, DarkGapsInAFaceBecomeRamps) {
    const OwnImage image(nullptr, 30, 80);
    fill(image, [](int, int y) { return y >= 22 && y < 26 ? 0 : y == 26 ? 255 : 200; });
    const __tag_rect face{2, 5, 28, 69};
    ASSERT_EQ(kfvideomskd_Hollow_Fill(image.get(), &face), 0);
    // The ramp starts with the 255 of row 26, taken over at row 25, and reaches the 200 of row 21
    // in four steps of 13.75, cut to whole numbers: 241.25, 227.5, 213.75.
    for (const auto& [y, value] : {std::pair{25, 255}, {24, 241}, {23, 227}, {22, 213}})
        EXPECT_EQ(image->rows[y][15], value);
    EXPECT_EQ(image->rows[23][1], 0);
}

/// A head that widens once on its way up has hair; from the second time on it's something else.
TEST(SkinRegions, WhatOpensAboveAHeadIsCutOff) {
    const __tag_rect face{20, 40, 80, 100};
    const auto rowsLeft = [&](int widerFrom, int widestFrom) {
        const OwnImage head(nullptr, 100, 100), out(nullptr, 100, 100);
        fill(head, [&](int x, int y) {
            // Half widths grow upwards from 20 to 23 and 26. The highest part is tested first, and
            // with -1 it never comes.
            return std::abs(x - 50) <= (y <= widestFrom ? 26 : y <= widerFrom ? 23 : 20) ? 255 : 0;
        });
        EXPECT_EQ(kfvideomskd_Shape_filter(head.get(), &face, out.get()), 0);
        int rows = 0;
        for (int y = 0; y < 100; ++y) rows += out->rows[y][50] == 255;
        return rows;
    };
    EXPECT_EQ(rowsLeft(30, -1), 100);
    EXPECT_EQ(rowsLeft(30, 20), 100);
    // Here the second widening comes 2 rows above the first instead of 10, and 27 rows go.
    EXPECT_EQ(rowsLeft(30, 28), 100 - 27);
}

TEST(SkinRegions, AnyFaceStaysInside) {
    Random random(23);
    for (int i = 0; i < 1500; ++i) {
        const int w = random(1, 40), h = random(1, 40), r = random(0, 12);
        const OwnImage mask(nullptr, w, h), grey(nullptr, w, h), out(nullptr, w, h),
            colours(nullptr, w, h, 8, 3);
        const int share = random(1, 99);
        fill(mask, [&](int, int) { return random(0, 99) < share ? 255 : 0; });
        fill(grey, [&](int, int) { return random(0, 255); });
        const __tag_rect face = random.rect(30);
        const MskdFaceFeat feat{face, random(0, 359), 0, nullptr};
        int32_t left, right;
        // These results are not looked at, since such faces may well be refused; the calls only
        // have to come back without touching memory outside the images.
        kfvideomskd_Face_Region_Filter(nullptr, mask.get(), grey.get(), &face, out.get(), random(-9, 50),
                                       random(-9, 50));
        kfvideomskd_Head_Region_Filter(nullptr, mask.get(), &face, out.get(), &left, &right);
        kfvideomskd_Region_Filter(nullptr, mask.get(), random(0, 3), 0, &feat);
        kfvideomskd_Shape_filter(mask.get(), &face, out.get());
        kfvideomskd_Hollow_Fill(grey.get(), &face);
        kfvideomskd_ExtendRegionLocal_ByGauss(colours.get(), mask.get(), 2, &face);
        // The radius can exceed the image, up to 12 on a single pixel, and must still be accepted.
        for (const auto cross :
             {kfvideomskd_CloseOperation2, kfvideomskd_CloseOperation3, kfvideomskd_AverageFilter_Fast})
            EXPECT_EQ(cross(nullptr, grey.get(), r), 0);
        EXPECT_EQ(kfvideomskd_CloseOperation(nullptr, grey.get(), r, 128), 0);
        EXPECT_EQ(kfvideomskd_WeakenEdge(nullptr, grey.get(), r, 4), 0);
        EXPECT_EQ(kfvideomskd_Dilate(nullptr, grey.get(), r, 2, 90), 0);
    }
}

TEST(SkinRegions, LinesNextToTheFaceStay) {
    // Keeps the width of 20 and cuts the height to match, around the middle row 60.
    const __tag_rect square = ResizeRectangle({10, 20, 30, 100}, 1);
    EXPECT_TRUE(square.left == 10 && square.top == 50 && square.right == 30 && square.bottom == 70);

    // Two small blocks, one of them in the columns of the face.
    const OwnImage mask(nullptr, 60, 40), out(nullptr, 60, 40);
    fill(mask, [](int x, int y) { return y >= 20 && y < 23 && (x % 30 >= 12 && x % 30 < 15) ? 255 : 0; });
    const __tag_rect face{10, 15, 25, 35};
    __tag_point points[95] = {};
    // The points mark the same columns as the rectangle, 10 and 25, so modes 0, 1 and 2 share one
    // expected result: the block at 12 to 14 stays and the one at 42 to 44 goes.
    points[12] = points[1] = {10, 0};
    points[13] = points[17] = {25, 0};
    for (const int mode : {0, 1, 2}) {
        // Values of 255 left from the mode before would hide a call that writes nothing.
        fill(out, [](int, int) { return 7; });
        ASSERT_EQ(kfvideomskd_LineFilterByFeaturePts(mask.get(), &face, mode, points, out.get()), 0);
        EXPECT_EQ(count(out), 9) << mode;
        EXPECT_EQ(out->rows[21][13], 255) << mode;
    }
    ASSERT_EQ(kfvideomskd_LineFilterByFeaturePts(mask.get(), &face, 3, nullptr, out.get()), 0);
    EXPECT_EQ(count(out), 18);
    EXPECT_EQ(kfvideomskd_LineFilterByFeaturePts(mask.get(), &face, 1, nullptr, out.get()), MSKD_INVALID);
}

}  // namespace
}  // namespace tov::test
