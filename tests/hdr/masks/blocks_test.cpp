/*
 * Tests the steps that decide from small block grids and working pixels where two differently
 * exposed frames disagree: region clean-up, the way between blocks and pixels, block classes, the
 * judgement of moved regions and the measured difference. Masks are drawn as text or filled with
 * flat values, so each expected result can be counted by hand. Block masks carry a border of one
 * cell, which is why positions in them are one higher than in the frames' blocks.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "hdr/masks/block_grid.h"
#include "hdr/masks/mask_regions.h"
#include "hdr/masks/stages.h"
#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::GuardedPlane;
using Drawing = std::vector<std::string>;

// Any character but a dot becomes 255. The width is taken from the first row, so all rows must
// have the same length.
Buf<uint8_t> draw(const Drawing& rows) {
    Buf<uint8_t> mask = Buf<uint8_t>::alloc(static_cast<int64_t>(rows.size() * rows[0].size()));
    int64_t at = 0;
    for (const std::string& row : rows) {
        for (const char c : row) mask[at++] = c == '.' ? 0 : 255;
    }
    return mask;
}

// The way back from draw(). Comparing strings instead of bytes makes a failed test print both
// pictures.
Drawing drawn(Plane<const uint8_t> mask) {
    Drawing rows;
    for (int y = 0; y < mask.height; ++y) {
        rows.emplace_back();
        for (int x = 0; x < mask.width; ++x) rows.back() += mask.at(x, y) ? '#' : '.';
    }
    return rows;
}

TEST(HdrRegions, AreJudgedBySizeAndTouch) {
    const Drawing rings = {"####.##.", "#..#.#..", "#.##..#.", "###.....", "......##", "......##"};
    Buf<uint8_t> mask = draw(rings);
    const Plane<uint8_t> plane = mask.plane(8, 6);
    // The ring on the left encloses three pixels, (1, 1), (2, 1) and (1, 2). A limit of 2 leaves
    // them open and a limit of 3 fills them, so the limit itself still counts as small enough.
    ASSERT_EQ(KME_FillCloseHoleInRegion(plane, 2), Status::ok);
    EXPECT_EQ(drawn(plane), rings);
    ASSERT_EQ(KME_FillCloseHoleInRegion(plane, 3), Status::ok);
    EXPECT_EQ(drawn(plane),
              (Drawing{"####.##.", "####.#..", "####..#.", "###.....", "......##", "......##"}));
    // The four pixels that only touch by a corner count together.
    ASSERT_EQ(dropSmallRegions(plane, 5), Status::ok);
    EXPECT_EQ(drawn(plane),
              (Drawing{"####....", "####....", "####....", "###.....", "........", "........"}));
}

TEST(HdrRegions, GrowByWhatTouchesThem) {
    const Buf<uint8_t> seeds = draw({"#.........", "..........", "..........", "..........", ".........."});
    const Buf<uint8_t> others = draw({"##......##", "..........", "..........", "..........", ".........."});
    const Buf<uint8_t> except = draw({"..........", "#.........", "..........", "..........", ".........."});
    Buf<uint8_t> mask = draw({"..........", "..........", "..........", "........#.", ".........."});
    // The left pair in `others` touches the seed and grows by a disc of radius 2, the right pair
    // doesn't and adds nothing. (3, 1) stays clear because it is 2 and 1 away from (1, 0), and 4 +
    // 1 is more than 4. (0, 1) is near enough but excluded, and what the mask held before is kept.
    ASSERT_EQ(GrowMaskByOverlappingRegions(seeds.plane(10, 5), others.plane(10, 5), 2, except.plane(10, 5),
                                           mask.plane(10, 5)),
              Status::ok);
    EXPECT_EQ(drawn(mask.plane(10, 5)),
              (Drawing{"####......", ".##.......", "##........", "........#.", ".........."}));
}

/// Bilinear interpolation of whole cells as numbers, which the fast version must agree with.
int interpolated(Plane<const uint8_t> cells, int x, int y) {
    // Adding 1 skips the border cells. Vertically a pixel lies between the row above its own cell
    // and that cell's row; for the first 4 pixel rows both are row 1, so the border isn't read.
    const int column = 1 + x / 4, lower = 1 + y / 4, upper = std::max(lower - 1, 1);
    const auto across = [&](int row) {
        return cells.at(column, row) * (4 - x % 4) + cells.at(column + 1, row) * (x % 4);
    };
    // The weights add up to 4 * 4 = 16, which the shift takes out again.
    return (across(upper) * (4 - y % 4) + across(lower) * (y % 4)) >> 4;
}

TEST(HdrBlockGrid, GoesToPixelsAndBack) {
    GuardedPlane<uint8_t> cells(12, 9, 4), mask(39, 26);
    for (int y = 0; y < 9; ++y) {
        // Cells are reduced to 0 or 255. The smallest share, 255 * 1 * 1 >> 4 = 15, is still not
        // zero, so a pixel is set as soon as one cell with any weight is set.
        for (int x = 0; x < 12; ++x) cells.plane().at(x, y) = cells.plane().at(x, y) > 220 ? 255 : 0;
    }
    hdrBlockGridToMask(cells, mask);
    for (int y = 0; y < 26; ++y) {
        for (int x = 0; x < 39; ++x) {
            ASSERT_EQ(mask.plane().at(x, y), interpolated(cells, x, y) ? 255 : 0) << x << ' ' << y;
        }
    }
    mask.fill(0);
    // (8, 5) is in the second row of its cell. The cell of (38, 0) would need column 39 and that
    // of (0, 24) row 27, but the mask is 39 x 26, so neither is whole.
    for (const __tag_point p : {__tag_point{5, 6}, {8, 5}, {38, 0}, {0, 24}}) mask.plane().at(p.x, p.y) = 1;
    hdrMaskToBlockGrid(mask, cells);
    // Only (5, 6) lies in the first or third row of a whole cell.
    std::vector<uint8_t> expected(12 * 9);
    // Pixel (5, 6) belongs to cell (1, 1), which the border moves to (2, 2). The other cells must
    // be 0 although the grid was partly set before the call.
    expected[2 * 12 + 2] = 255;
    EXPECT_EQ(cells.pixels(), expected);
}

/// A run whose blocks are all alike but for a square of 6 x 6 in the middle.
struct BlockRun {
    BlockRun(int16_t bright, int16_t dark, int16_t brightSquare, int16_t darkSquare) {
        // First index the frame, second whether the block lies in the square, so the bool picks
        // the column.
        const int16_t values[2][2] = {{bright, brightSquare}, {dark, darkSquare}};
        for (size_t f = 0; f < 2; ++f) {
            matCreate(run.frames[f].blocks, 30, 40, kS16);
            for (int y = 0; y < 30; ++y) {
                for (int x = 0; x < 40; ++x) {
                    const bool square = x >= 15 && x < 21 && y >= 10 && y < 16;
                    run.frames[f].blocks.row<int16_t>(y)[x] = values[f][square];
                }
            }
        }
    }
    static int count(const ImageMat& mask) {
        return static_cast<int>(std::count(mask.data, mask.data + mask.total(), uint8_t{255}));
    }
    TwoFrameRun run;
};

TEST(HdrBlocks, AreClassifiedByBothFrames) {
    const struct {
        // The first two cases differ in the dark frame alone: at 230 the square is still saturated
        // but no longer clipped. 224 isn't yet saturated, and a dark level of 31 makes it
        // underlit.
        int16_t bright, dark;
        int saturated, clipped, underlit;
    } cases[] = {{240, 100, 36, 36, 0}, {240, 230, 36, 0, 0}, {224, 100, 0, 0, 0}, {100, 31, 0, 0, 36}};
    for (const auto& c : cases) {
        BlockRun blockRun(150, 70, c.bright, c.dark);
        BlockMasks blocks;
        ASSERT_EQ(hdrClassifyBlocks(blockRun.run, blocks), Status::ok);
        const auto inSquare = [](const ImageMat& mask) {
            int set = 0;
            // Blocks 10 to 15 and 15 to 20 of the frame are rows 11 to 16 and columns 16 to 21 of
            // the mask. For the saturated and clipped masks up to 4 of the 36 blocks may differ.
            for (int y = 11; y < 17; ++y)
                set += static_cast<int>(std::count(mask.row(y) + 16, mask.row(y) + 22, 255));
            return set;
        };
        EXPECT_NEAR(inSquare(blocks.saturated), c.saturated, 4) << c.bright << ' ' << c.dark;
        EXPECT_NEAR(inSquare(blocks.clipped), c.clipped, 4) << c.bright << ' ' << c.dark;
        EXPECT_EQ(inSquare(blocks.underlit), c.underlit) << c.bright << ' ' << c.dark;
    }
}

TEST(HdrBlocks, RegionsThatMovedAreGhostsUnlessTheyAreBlownOut) {
    const struct {
        const char* what;
        int16_t bright;
        bool saturated, underlit, face;
        bool ghost, withHighlights;
    } cases[] = {
        {"plain motion", 150, false, false, false, true, false},
        {"blown out", 255, true, false, false, false, false},
        {"white and dark at once", 255, false, true, false, true, true},
        {"a white face", 255, false, false, true, true, true},
    };
    for (const auto& c : cases) {
        BlockRun blockRun(150, 70, c.bright, 100);
        TwoFrameRun& run = blockRun.run;
        BlockMasks blocks;
        ASSERT_EQ(hdrClassifyBlocks(run, blocks), Status::ok);
        // Classification has given the masks their size; these three are cleared again so that the
        // table of cases, not the levels, decides what they hold.
        for (ImageMat* mask : {&blocks.saturated, &blocks.underlit, &blocks.moved}) {
            ASSERT_TRUE(clearedMask(*mask, blocks.bright));
        }
        matCreate(run.people.skinMask, 120, 160, kU8);
        matSetTo(run.people.skinMask, {});
        for (int y = 11; y < 17; ++y) {
            for (int x = 16; x < 22; ++x) {
                blocks.moved.row(y)[x] = 255;
                blocks.saturated.row(y)[x] = c.saturated ? 255 : 0;
                blocks.underlit.row(y)[x] = c.underlit ? 255 : 0;
                // The skin mask has 4 x 4 pixels per block and no border, hence the minus 1. One
                // pixel set in a block has to be enough.
                run.people.skinMask.row(4 * (y - 1))[4 * (x - 1)] = c.face ? 255 : 0;
            }
        }
        ASSERT_EQ(hdrJudgeRegions(run.people, run.masks, blocks), Status::ok);
        // The moved square goes as a whole to one side: all 36 blocks are ghosts or all are
        // highlights.
        EXPECT_EQ(BlockRun::count(blocks.ghosts), c.ghost ? 36 : 0) << c.what;
        EXPECT_EQ(BlockRun::count(blocks.highlights), c.ghost ? 0 : 36) << c.what;
        EXPECT_EQ(run.masks.ghostWithHighlights, c.withHighlights) << c.what;
    }
}

/// A still run of 60 x 40 working pixels with equal frames.
TwoFrameRun greyRun() {
    TwoFrameRun run;
    for (HdrFrame& frame : run.frames) {
        // EXPECT and not ASSERT, since a function that returns a value can't be left by a fatal
        // assertion.
        EXPECT_TRUE(frame.work.create(60, 40));
        matSetTo(frame.work.y, {{100}});
    }
    EXPECT_TRUE(run.alignment.matched.create(60, 40));
    matSetTo(run.alignment.matched.y, {{100}});
    run.alignment.valid = {0, 0, 60, 40};
    run.masks.highlightLevel = 200;
    return run;
}

TEST(HdrDifference, OneStrayPointIsNoMotion) {
    for (const int moved : {1, 2}) {
        TwoFrameRun run = greyRun();
        // The first point has moved by 2 and counts in both passes. The second counts at 1.5 but
        // not at 1.4, and the third is ignored despite its 9 because its flag is false.
        run.alignment.points[0] = {20.5f, 10, 0, -2, true};
        run.alignment.points[1] = {50, 38, 0, moved == 2 ? 1.5f : 1.4f, true};
        run.alignment.points[2] = {30, 30, 0, 9, false};
        run.alignment.pointCount = 3;
        FrameDifference difference;
        ASSERT_EQ(hdrMeasureDifference(run, run.alignment, run.masks, difference), Status::ok);
        // The frames are equal, so what is set comes from the points. Each marks a square of 8 x
        // 8; the one around y = 38 starts at row 34 and the end of the picture at row 40 leaves 6
        // of its rows. One point alone marks nothing.
        EXPECT_EQ(BlockRun::count(difference.plain), moved == 2 ? 8 * 8 + 8 * 6 : 0);
        EXPECT_EQ(BlockRun::count(difference.robust), moved == 2 ? 8 * 8 + 8 * 6 : 0);
        EXPECT_EQ(difference.plain.row(6)[17], moved == 2 ? 255 : 0);
        EXPECT_EQ(BlockRun::count(run.masks.difference), 0);
    }
}

TEST(HdrDifference, CountsLessWhereAFrameIsUnreliable) {
    // The plain difference is the distance between the bright and the matched pixel, 100 - 40 = 60
    // in the first case. The comments on the other cases show how it is reduced, dropped or
    // replaced.
    const struct {
        uint8_t bright, dark, matched;
        int expected;
    } cases[] = {
        {100, 50, 40, 60},    // plain
        {100, 50, 160, 30},   // 60 * 50 / 100: too bright after matching
        {40, 10, 80, 25},     // 40 * 40 / 64: noise
        {20, 25, 80, 128},    // brighter with less light
        {20, 18, 80, 0},      // a shadow
        {250, 210, 190, 0},   // white in both
        {250, 190, 190, 31},  // 102 * 60 / 192
        {170, 90, 100, 70},   // bright, but not around the matched pixel
    };
    for (const auto& c : cases) {
        TwoFrameRun run = greyRun();
        matSetTo(run.brightFrame().work.y, {{static_cast<double>(c.bright)}});
        matSetTo(run.darkFrame().work.y, {{static_cast<double>(c.dark)}});
        matSetTo(run.alignment.matched.y, {{static_cast<double>(c.matched)}});
        FrameDifference difference;
        ASSERT_EQ(hdrMeasureDifference(run, run.alignment, run.masks, difference), Status::ok);
        // All planes are flat, so a pixel in the middle has neighbours like itself and no edge
        // nearby. The tolerance of 1 covers rounding, as in 102 * 60 / 192 = 31.9. int{} makes the
        // levels print as numbers and not as characters.
        EXPECT_NEAR(difference.plain.row(20)[30], c.expected, 1) << int{c.bright} << ' ' << int{c.dark};
    }
}

}  // namespace
}  // namespace tov
