/*
 * Runs the functions that fill, cut, repair and shrink maps of 16-bit cells, on maps small enough
 * to work out by hand. A test builds its map as a vector, hands over the raw storage and compares
 * the cells afterwards. Negative cells are marks, so it matters that values keep their sign. The
 * tests share no state.
 */
#include "hdr/light/cell_maps.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

using Cells = std::vector<int16_t>;

uint16_t* raw(Cells& c) { return reinterpret_cast<uint16_t*>(c.data()); }

TEST(CellMaps, TakeBlocksWhereTheyBelong) {
    Cells map(13 * 12);
    uint16_t block[64];
    std::iota(block, block + 64, uint16_t{1});
    // Block (1, 1) starts at cell 1 * 8 + 1 = 9 in both directions, past a margin of one cell. The
    // map ends at column 12 and row 11, so 4 by 3 of the 64 values fit, and the sum below would
    // show a value that landed elsewhere.
    KME_SetCombineBlock(raw(map), 13, 12, block, 8, 8, 1, 1);
    EXPECT_EQ(map[9 * 13 + 9], 1);
    EXPECT_EQ(map[9 * 13 + 12], 4);
    EXPECT_EQ(map[11 * 13 + 9], 17);
    EXPECT_EQ(std::accumulate(map.begin(), map.end(), 0),
              1 + 2 + 3 + 4 + 9 + 10 + 11 + 12 + 17 + 18 + 19 + 20);
}

TEST(CellMaps, RepeatWhatAMovedFrameCovers) {
    const int w = 20, h = 15;
    for (const HdrShift s : {HdrShift{0, 0}, {40, 0}, {-40, 5}, {64, -70}}) {
        Cells map(static_cast<size_t>(w * h));
        std::iota(map.begin(), map.end(), int16_t{0});
        KME_FillEdgeCombineBlock(raw(map), w, h, 5, 4, 8, 8, s.dx, s.dy);
        // Rounds a shift up to whole 32-pixel cells and counts a negative one as none: 40 gives 2,
        // -40 gives 0. A dx of 40 thus moves left from 2 to 4, while right stays at 20 - 3 = 17.
        const auto cells = [](int pixels) { return pixels > 0 ? (pixels + 31) / 32 : 0; };
        const int left = cells(s.dx) + 2, right = w - cells(-s.dx) - 3, top = cells(s.dy) + 2,
                  bottom = h - cells(-s.dy) - 3;
        for (int y = 0; y < h; ++y)
            for (int x = 0; x < w; ++x)
                ASSERT_EQ(map[static_cast<size_t>(y * w + x)],
                          std::clamp(y, top, bottom) * w + std::clamp(x, left, right))
                    << s.dx << ' ' << s.dy;
    }
}

TEST(CellMaps, LoseMarksThatStandAlone) {
    // One marked neighbour isn't enough to keep a mark, two are. An unmarked cell becomes a mark
    // when all four neighbours are marked, unless it is 0.
    const struct {
        int16_t centre, left, up, right, down, expected;
    } cases[] = {
        {-1, 10, 20, 30, -2, 30}, {-1, 10, 20, -1, -2, -1}, {50, -1, -2, -1, -1, -1},
        {50, -1, -2, 0, -1, 50},  {0, -1, -1, -1, -1, 0},
    };
    for (const auto& t : cases) {
        const Cells in = {0, t.up, 0, t.left, t.centre, t.right, 0, t.down, 0};
        Cells out(9), expected = in;
        expected[4] = t.expected;
        KME_RemoveIsolateBlock_Old(in.data(), out.data(), 3, 3);
        EXPECT_EQ(out, expected);
    }
}

TEST(CellMaps, GiveEveryCellWeight) {
    const int w = 16, h = 14;
    const size_t at = 6 * w + 7;
    Cells p0(static_cast<size_t>(w * h), 300), p1(p0.size(), 10), p2(p0.size(), 15);
    p0[at] = -1;
    p1[at] = -2;
    p2[at] = 0;
    p2[at + 1] = 40;
    KME_CheckZeroBlock(raw(p0), p1.data(), p2.data(), w, h);
    EXPECT_EQ(p1[at], 0);
    EXPECT_EQ(p2[at], 40) << "the brightest frame has more around it";
    // At the odd cell p1 and p2 add up to 0 + 40, so this holds only if the -1 in p0 was replaced
    // by at least 216.
    for (size_t i = 0; i < p0.size(); ++i) ASSERT_GE(p0[i] + p1[i] + p2[i], 256) << i;

    Cells two(9, 0), other(9, 0);
    two[1] = 7;
    KME_CheckZeroBlock(raw(two), other.data(), nullptr, 3, 3);
    EXPECT_EQ(two[4], 7);
    EXPECT_EQ(other[4], 1);
}

TEST(CellMaps, ShowOneFrameAlone) {
    for (const int which : {0, 1, 2, 7}) {
        uint16_t planes[3][6]{};
        uint8_t bytes[3][6]{};
        KME_SetBlockValue(planes[0], planes[1], planes[2], 3, 2, which);
        KME_SetBlockValue_MByte(bytes[0], bytes[1], bytes[2], 3, 2, which);
        for (int k = 0; k < 3; ++k) {
            EXPECT_EQ(planes[k][5], k == std::min(which, 2) ? 255 : 0);
            EXPECT_EQ(bytes[k][5], planes[k][5]);
        }
    }
}

TEST(CellMaps, SpreadLowValues) {
    // The map is passed as unsigned, yet -2 has to count as the smallest value and not as 65534.
    // The first and last columns are kept: the 5 above the final 3 stays 5.
    const Cells in = {5, 5, 5, 5, 5, 5, 5, -2, 5, 5, 5, 5, 5, 5, 3};
    Cells out(15);
    KME_MorphErosion(reinterpret_cast<const uint16_t*>(in.data()), raw(out), 5, 3, 5, 1, 0);
    EXPECT_EQ(out, (Cells{5, -2, -2, -2, 5, 5, -2, -2, -2, 5, 5, -2, -2, -2, 3}));
}

}  // namespace
}  // namespace tov
