/*
 * Checks routines that draw one line of pixels from a coarse grid of nodes and list which
 * stretches of it have weight. Grid fills the nodes with repeatable random values and recomputes
 * single pixels by the plain formula, which the results must match exactly. Small maps whose sums
 * can be done by hand cover the ends of rows, odd scales and nodes of value 0.
 */
#include "hdr/merge/grid_line.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "tovalin/toolkit/hdr_merge.h"

namespace tov {
namespace {

// The same nodes in two widths: narrow values lie in -most to most - 1, and the wide ones are 1000
// times as large, too much for 16 bits.
struct Grid {
    int cols, rows;
    std::vector<int16_t> narrow;
    std::vector<int32_t> wide;

    Grid(int c, int r, int most) : cols(c), rows(r) {
        std::mt19937 random(5);
        for (int i = 0; i < c * r; ++i) {
            narrow.push_back(
                static_cast<int16_t>(static_cast<int>(random() % (2u * static_cast<uint32_t>(most))) - most));
            wide.push_back(1000 * narrow.back());
        }
    }
    /// Between nodes, which stand half a cell before the cells.
    template <class T>
    int64_t at(const std::vector<T>& nodes, int x, int row, int below, int phase, int cell) const {
        // At cell 8, x 0 gives j 0 and p 4, midway between nodes 0 and 1, and x 4 gives node 1
        // itself. Node j + 1 is read even when p is 0, so the grid must have that column.
        const int64_t j = (x + cell / 2) / cell, p = (x + cell / 2) % cell;
        const auto node = [&](int r, int64_t i) { return int64_t{nodes[static_cast<size_t>(r * cols + i)]}; };
        const int64_t sum = (cell - phase) * ((cell - p) * node(row, j) + p * node(row, j + 1)) +
                            phase * ((cell - p) * node(below, j) + p * node(below, j + 1));
        // The weights add up to cell * cell, 64 or 1024, so only cells of 8 and 32 come out right.
        // The shift rounds down for negative sums too, where a division would round toward 0.
        return sum >> (cell == 8 ? 6 : 10);
    }
};

/// `check` gets each line and what it should hold.
TEST(GridLine, LiesBetweenTheNodes) {
    const Grid g(12, 4, 500);
    constexpr int kWidth = 75;  // the last run is cut
    for (int phase : {0, 3, 7})
        for (int row : {0, 2, 3}) {
            std::vector<int16_t> narrow(kWidth + 4, -9), offset(kWidth + 4, -9);
            std::vector<int32_t> wide(kWidth + 4, -9), wideOffset(kWidth + 4, -9);
            const int below = std::min(row + 1, 3);
            EXPECT_EQ(KME_BlendingImage_Line_calc_block_Int16(narrow.data(), 0, kWidth, row, g.narrow.data(),
                                                              12, 4, phase),
                      narrow.data());
            KME_BlendingImage_Line_calc_block_Int32(wide.data(), 0, kWidth, row, g.wide.data(), 12, 4, phase);
            for (int x = 0; x < kWidth; ++x) {
                ASSERT_EQ(narrow[static_cast<size_t>(x)], g.at(g.narrow, x, row, below, phase, 8)) << x;
                ASSERT_EQ(wide[static_cast<size_t>(x)], g.at(g.wide, x, row, below, phase, 8)) << x;
            }
            EXPECT_EQ(narrow.back(), -9) << "it writes three more at most";
            // The offset calls are not told that the grid has four rows, so they get only rows
            // with another below.
            if (row == 3) continue;
            KME_BlendingImage_Line_calc_block_Int16_offset(offset.data(), 8, kWidth, row, g.narrow.data(), 12,
                                                           0, phase, 8);
            KME_BlendingImage_Line_calc_block_Int32_offset(wideOffset.data(), 8, kWidth, row, g.wide.data(),
                                                           12, 0, phase, 8);
            // Offset 8 moves the grid along: pixel 8 here is pixel 0 of the line above.
            for (int x = 8; x < kWidth; ++x) {
                ASSERT_EQ(offset[static_cast<size_t>(x)], narrow[static_cast<size_t>(x - 8)]);
                ASSERT_EQ(wideOffset[static_cast<size_t>(x)], wide[static_cast<size_t>(x - 8)]);
            }
        }
}

TEST(GridLine, TellsWhereBlocksHaveWeight) {
    Grid g(9, 3, 200);
    constexpr int kWidth = 230;
    std::vector<uint16_t> line(kWidth + 4), plain(kWidth + 4), sparse(kWidth + 4, 9);
    std::vector<uint32_t> at(20);
    uint32_t none = 0, noneSparse = 0;
    int32_t count = 0;
    const auto find = [&](int x0, int x1) {
        KME_BlendingImageInterleave_Line_calc_check_combineblock(line.data(), x0, x1, 1, g.narrow.data(), 9,
                                                                 5, &none, at.data(), &count);
        // The list starts with x0 and then holds the ends of runs, by turns without and with
        // weight. So 0, 0, 230 is an empty run followed by weight all along.
        return std::vector<uint32_t>(at.begin(), at.begin() + count);
    };
    using List = std::vector<uint32_t>;
    EXPECT_EQ(find(0, kWidth), (List{0, 0, 230}));
    EXPECT_EQ(none, 0u);
    KME_BlendingImageYUYVOptInterleave_Line_calc_ydata(plain.data(), 0, kWidth, 1, g.narrow.data(), 9, 5);
    for (int x = 0; x < kWidth; ++x)
        ASSERT_EQ(static_cast<int16_t>(plain[static_cast<size_t>(x)]), g.at(g.narrow, x, 1, 2, 5, 32)) << x;
    EXPECT_EQ(plain, line);
    KME_BlendingImageYUYVOptInterleave_Line_calc_check_combineblock(sparse.data(), 0, kWidth, 1,
                                                                    g.narrow.data(), 9, 5, &noneSparse);
    // This variant writes every fourth pixel and leaves the 9s between.
    for (size_t x = 0; x < kWidth; ++x) ASSERT_EQ(sparse[x], x % 4 ? 9 : line[x]);

    std::fill(g.narrow.begin(), g.narrow.end(), int16_t{0});
    EXPECT_EQ(find(0, kWidth), (List{0, 230}));
    EXPECT_EQ(none, 1u);
    EXPECT_EQ(find(8, 8), (List{8, 8}));
    g.narrow[2 * 9 + 3] = 4;  // of cells 2 and 3
    // Cell 2 starts at 2 * 32 - 16 = 48 and cell 3 ends at 112. The pixels there still round to 0,
    // as 5 * 32 * 4 is below 1024, so the nodes decide and not the pixels.
    EXPECT_EQ(find(0, kWidth), (List{0, 48, 112, 230}));
    KME_BlendingImageYUYVOptInterleave_Line_calc_check_combineblock(sparse.data(), 0, 40, 1, g.narrow.data(),
                                                                    9, 5, &noneSparse);
    EXPECT_EQ(noneSparse, 1u);
}

TEST(GridLine, ReadsMapsWithoutBorder) {
    const int16_t map[] = {0, 0, 80, 160, 0, 0, 0, 40, 80, 0, 0, 0, 0, 0, 800};  // 5 x 3
    int16_t line[48];
    uint32_t none, at[12];
    int32_t count;
    const auto find = [&](int row, int phase, int shift, int x1) {
        UpscaleCalLine16s_Special(line, 0, x1, row, phase, map, 5, 3, 5, shift, &none, at, &count);
        return std::vector<uint32_t>(at, at + count);
    };
    EXPECT_EQ(find(1, 4, 3, 40), (std::vector<uint32_t>{0, 8, 40}));  // halfway between rows 0 and 1
    EXPECT_EQ(line[8], 0);
    // The two rows average to 0, 0, 60, 120, 0. With nodes at 8 and 16, x 12 is halfway from 0 to
    // 60.
    EXPECT_EQ(line[12], 30);
    EXPECT_EQ(line[16], 60);
    EXPECT_EQ(line[39], 15);
    EXPECT_EQ(find(2, 4, 3, 40), (std::vector<uint32_t>{0, 24, 40})) << "the last row stands alone";
    EXPECT_EQ(line[28], 400);
    EXPECT_EQ(line[39], 700) << "the last value goes on";
    // At shift 0 the whole line counts as one run, though its first two values are 0.
    EXPECT_EQ(find(0, 0, 0, 5), (std::vector<uint32_t>{0, 0, 5}));
    EXPECT_EQ(line[3], 160);
    find(0, 0, 1, 8);
    EXPECT_EQ(std::vector<int16_t>(line, line + 8), (std::vector<int16_t>{0, 0, 0, 40, 80, 120, 160, 80}));
}

TEST(GridLine, CountsBits) {
    // The bits needed to tell n things apart: 5 needs 3, as 4 < 5 <= 8, and n below 2 needs none.
    const std::pair<int32_t, uint32_t> cases[] = {{-5, 0}, {0, 0}, {1, 0},   {2, 1},  {3, 2},
                                                  {4, 2},  {5, 3}, {256, 8}, {257, 9}};
    for (const auto& [n, bits] : cases) EXPECT_EQ(KME_ShiftBitSize(n), bits) << n;
}

}  // namespace
}  // namespace tov
