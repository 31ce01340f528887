/*
 * Tests planes that hold one value for each cell of 32 pixels, and the maps of local offsets that
 * are filled in from their edges. The planes are given linear ramps, because interpolating between
 * cells then has an exact result that can be written down. The first tests move a single plane,
 * then derive the colour corrections between exposures from several, then check which planes move
 * together. The rest cover the choice of exposures and the filling of offset maps from measured
 * columns.
 */
#include "hdr/motion/cell_planes.h"

#include <gtest/gtest.h>

#include <cmath>

#include "support/fail.h"
#include "support/hdr/cell_grid.h"
#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

constexpr int kCols = 20, kRows = 14;

TEST(CellPlanes, MoveByPartsOfACell) {
    const test::Context c = test::cellContext(kCols, kRows);
    // These go from a quarter of a cell to more than two cells. Apart from the zero shift, each
    // has a positive part, so the first cell would be fetched from outside the plane.
    for (const HdrShift s : {HdrShift{0, 0}, {8, 0}, {-8, 4}, {32, -32}, {-40, 60}, {5, -70}}) {
        uint16_t cells[kCols * kRows];
        for (int i = 0; i < kCols * kRows; ++i)
            cells[i] = static_cast<uint16_t>(2000 + 32 * (i % kCols) + 64 * (i / kCols));
        ASSERT_EQ(TransformValueBasedGlobalShift(nullptr, c.get(), cells, s.dx, s.dy), TOV_OK);
        // The longest shift, 70 pixels, reaches into the third cell, so a rim of four keeps the
        // outside out of the comparison. A cell step is worth 32 across and 64 down, so a pixel is
        // worth 1 and 2: for {5, -70} cell (4, 4) goes from 2384 to 2384 - 5 + 140 = 2519.
        for (int y = 4; y < kRows - 4; ++y)
            for (int x = 4; x < kCols - 4; ++x)
                ASSERT_EQ(cells[y * kCols + x], 2000 + 32 * x + 64 * y - s.dx - 2 * s.dy)
                    << s.dx << ' ' << s.dy;
        EXPECT_EQ(cells[0], 2000) << "what comes in from outside keeps its value";
    }
    uint16_t cells[kCols * kRows]{};
    test::failEachAllocation([&] { return TransformValueBasedGlobalShift(nullptr, c.get(), cells, 9, 9); });
}

TEST(CellPlanes, GiveTheCorrectionsBetweenExposures) {
    const test::Context c = test::cellContext(kCols, kRows);
    const auto set = [&](int plane, int value) {
        std::fill_n(c->blocks.blockGrid(plane), kCols * kRows, static_cast<uint16_t>(value));
    };
    for (const auto [plane, value] : {std::array{0, 90},
                                      {1, 40},
                                      {2, 160},
                                      {kReferenceU, 120},
                                      {kReferenceV, 130},
                                      {kDarkestU, 126},
                                      {kDarkestV, 127}})
        set(plane, value);
    // The planes are flat, so the shifts change nothing and the differences stand alone: U gives
    // 126 - 120 = 6, V gives 127 - 130 = -3. The seven values all differ, so a mixed-up plane
    // would show.
    ASSERT_EQ(KME_RefineBlockImage(nullptr, c.get(), 3, -5, 7, 0), TOV_OK);
    for (const int64_t i : {0, 25, c->blocks.gridCells() - 1}) {
        EXPECT_EQ(c->corrections.lumaDeltaGrid[i], 40);
        EXPECT_EQ(c->corrections.lumaDeltaRefGrid[i], 90);
        EXPECT_EQ(c->corrections.brightUGrid[i], 6);
        EXPECT_EQ(c->corrections.brightVGrid[i], -3);
    }
    // The darkest frame's colours move with it.
    for (int i = 0; i < kCols * kRows; ++i)
        c->blocks.blockGrid(kDarkestV)[i] = static_cast<uint16_t>(32 * (i % kCols));
    set(kReferenceV, 100);
    ASSERT_EQ(KME_RefineBlockImage(nullptr, c.get(), 8, 0, 0, 0), TOV_OK);
    // Column 6 of the corrections belongs to column 5 of the plane, as the corrections have a
    // border in front. There the darkest V is 160, less 8 for a quarter of a cell, less the
    // reference's 100, which makes 52.
    EXPECT_EQ(c->corrections.brightVGrid[6 * c->blocks.frameGridCols + 6], 32 * 5 - 8 - 100);
    // A fresh context for each run, with fromHere called after it is built, keeps the setup out of
    // the allocations under test.
    test::failEachAllocation([&](auto fromHere) {
        const test::Context fresh = test::cellContext(kCols, kRows);
        fromHere();
        return KME_RefineBlockImage(nullptr, fresh.get(), 3, -5, 7, 0);
    });
}

TEST(CellPlanes, OfAFrameMoveTogether) {
    const test::Context c = test::cellContext(kCols, kRows);
    for (int plane : {1, 2, kDarkestU, kDarkestV})
        for (int i = 0; i < kCols * kRows; ++i)
            c->blocks.blockGrid(plane)[i] = static_cast<uint16_t>(32 * (i % kCols));
    const int at = 5 * kCols + 5;
    ASSERT_EQ(KME_TransformBlockLum_Low(nullptr, c.get(), 8, 0), TOV_OK);
    for (int plane : {1, kDarkestU, kDarkestV}) EXPECT_EQ(c->blocks.blockGrid(plane)[at], 32 * 5 - 8);
    EXPECT_EQ(c->blocks.blockGrid(2)[at], 32 * 5);
    // The brightest frame has its own call: plane 2 goes to 168, while plane 1 stays at 152 and
    // isn't moved a second time.
    ASSERT_EQ(KME_TransformBlockLum_Over(nullptr, c.get(), -8, 0), TOV_OK);
    EXPECT_EQ(c->blocks.blockGrid(2)[at], 32 * 5 + 8);
    EXPECT_EQ(c->blocks.blockGrid(1)[at], 32 * 5 - 8);
}

TEST(CellPlanes, SayWhichExposuresTheSceneNeeds) {
    const test::Context c = test::cellContext(32, 16);  // as many cells as one block looks at, twice
    c->shifts.localGridCols = 4;
    c->shifts.localGridRows = 3;
    c->align.tone.highlightStart = 200;
    c->align.tone.shadow = 50;
    const auto need = [&](int from, int to) {
        for (int i = 0; i < 32 * 16; ++i)
            c->blocks.blockGrid(0)[i] = static_cast<uint16_t>(i % 2 ? from : to);
        // No expected answer is 9, so a mode that was never written would fail.
        uint32_t mode = 9;
        EXPECT_EQ(KME_CheckNormalLumImage(nullptr, c.get(), &mode), TOV_OK);
        return mode;
    };
    // Bit 0 stands for cells above highlightStart, bit 1 for cells below shadow. The limit itself
    // doesn't count: 200 leaves bit 0 clear and 201 sets it.
    EXPECT_EQ(need(100, 150), 0u);
    EXPECT_EQ(need(100, 201), 1u);
    EXPECT_EQ(need(49, 200), 2u);
    EXPECT_EQ(need(49, 201), 3u);
}

/// A map with its border, in which only the edges have been measured.
struct OffsetMap {
    // The border takes one row above and two below, one column on the left and two on the right. A
    // map of 12 columns thus has its measured edges in columns 1 and 9, and h - 3 rows between the
    // borders.
    OffsetMap(int w, int h, double left, double right, double slope) : width(w), height(h) {
        cells.resize(static_cast<size_t>(w * h));
        for (int k = 0; k < h - 3; ++k) {
            at(1, k) = static_cast<int>(std::lround(left + slope * k));
            at(w - 3, k) = static_cast<int>(std::lround(right + slope * k));
        }
    }
    int32_t& at(int column, int row) { return cells[static_cast<size_t>((row + 1) * width + column)]; }
    int width, height;
    std::vector<int32_t> cells;
};

TEST(EdgeOffsets, FillAPlaneBetweenBothEdges) {
    for (const int height : {4, 6, 7})
        for (const double slope : {0.0, 2.0, -3.0}) {
            OffsetMap m(12, height, -20, 28, slope);
            m.at(6, 0) = 99;  // not measured
            double left = 9, right = 9;
            ASSERT_EQ(KME_InterplateLocalOffset(m.cells.data(), 12, height, 0, &left, &right), TOV_OK);
            // From -20 to 28 over eight columns is 6 a column. Offsets are whole numbers, so
            // rounding may cost half a unit.
            for (int k = 0; k < height - 3; ++k)
                for (int x = 1; x <= 9; ++x)
                    ASSERT_NEAR(m.at(x, k), -20 + 6 * (x - 1) + slope * k, 0.51) << height << ' ' << slope;
            // A height of 4 leaves a single row, from which no slope can be told; it must then be
            // 0 and not the 9 set before.
            EXPECT_NEAR(left, height > 4 ? slope : 0, 0.01);
            EXPECT_NEAR(right, height > 4 ? slope : 0, 0.01);
            EXPECT_EQ(m.cells[0], 0);
        }
}

TEST(EdgeOffsets, IgnoreARowThatWentAstray) {
    OffsetMap m(12, 12, 4, -4, 0);
    // A plain mean of the nine rows would give (8 * 4 + 60) / 9, about 10, instead of 4.
    m.at(1, 3) = 60;
    KME_InterplateLocalOffset(m.cells.data(), 12, 12, 0, nullptr, nullptr);
    for (int k = 0; k < 9; ++k) {
        EXPECT_EQ(m.at(1, k), 4);
        EXPECT_EQ(m.at(9, k), -4);
    }
}

TEST(EdgeOffsets, BendThroughTheMiddle) {
    OffsetMap m(13, 10, 0, 0, 0);
    for (int k = 0; k < 7; ++k) m.at(6, k) = -10;
    // With 1 as the fourth argument the middle column counts as measured too, and each side gets
    // its own line: -10 over five columns is -2 a column on the left, over four it is 2.5 back up
    // on the right. Hence -4 at column 3 and -5 at column 8.
    KME_InterplateLocalOffset(m.cells.data(), 13, 10, 1, nullptr, nullptr);
    EXPECT_EQ(m.at(1, 3), 0);
    EXPECT_EQ(m.at(3, 3), -4);
    EXPECT_EQ(m.at(6, 3), -10);
    EXPECT_EQ(m.at(8, 3), -5);
    EXPECT_EQ(m.at(10, 3), 0);
}

}  // namespace
}  // namespace tov
