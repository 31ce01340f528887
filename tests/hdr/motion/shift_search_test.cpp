/*
 * Checks the shifting, counting, searching and combining of sample maps against results worked out
 * one sample at a time. Samples fills the maps, one byte a sample; packed() turns them into the
 * form with one bit a sample. Translating and counting go through the same table of shifts, and
 * the search has to find a shift built into its input. Throughout, what lands at (x, y) comes from
 * (x - dx, y - dy).
 */
#include "hdr/motion/shift_search.h"

#include <gtest/gtest.h>

#include <random>

#include "support/fail.h"
#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

/// A map of single samples, which the tests pack as they need it.
struct Samples {
    // The fixed seed makes maps of equal size draw the same numbers, so a map with most 1 holds
    // the lowest bits of the one with most 3. Values run from 0 to most inclusive.
    Samples(int w, int h, int most) : width(w), height(h) {
        std::mt19937 random(5);
        for (int i = 0; i < w * h; ++i) all.push_back(static_cast<uint8_t>((random() >> 9) % (most + 1)));
    }
    uint8_t& at(int x, int y) { return all[static_cast<size_t>(y * width + x)]; }
    std::vector<uint8_t> packed() {
        const int stride = (width + 7) / 8;
        std::vector<uint8_t> bits(static_cast<size_t>(stride * height));
        // Sample x becomes bit x % 8 of byte x / 8, lowest bit first: sample 10 is bit 2 of byte
        // 1. The bytes start as zero, so setting bits is enough.
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                bits[static_cast<size_t>(y * stride + x / 8)] |= static_cast<uint8_t>(at(x, y) << x % 8);
        return bits;
    }

    int width, height;
    std::vector<uint8_t> all;
};

// Whole bytes, single bits and both directions. On the map of 72 x 21, 71 leaves one column of
// overlap, while -80 and -40 leave nothing.
constexpr HdrShift kShifts[] = {{0, 0}, {9, 0},  {-9, 3},  {3, -2}, {-16, 1},
                                {8, 8}, {71, 0}, {-80, 0}, {0, -40}};

TEST(Translate, MovesBitsAndBytesAndKeepsTheRest) {
    const int width = 72, height = 21, stride = 9;
    Samples bits(width, height, 1), bytes(width, height, 3);
    for (const HdrShift s : kShifts) {
        std::vector<uint8_t> moved(stride * height, 0x55), source = bits.packed();
        ASSERT_EQ(KME_Translate(nullptr, source.data(), moved.data(), 0, height, stride, s.dx, s.dy), TOV_OK);
        // No sample is above 3, so 77 marks the bytes that nothing was moved to.
        std::vector<uint8_t> movedBytes(bytes.all.size(), 77);
        ASSERT_EQ(KME_Translate_Grad(nullptr, bytes.all.data(), movedBytes.data(), width, height, width, s.dx,
                                     s.dy),
                  TOV_OK);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                const int fx = x - s.dx, fy = y - s.dy;
                const bool rowMoved = fy >= 0 && fy < height, here = rowMoved && fx >= 0 && fx < width;
                const int bit = moved[static_cast<size_t>(y * stride + x / 8)] >> x % 8 & 1;
                const bool kept = !rowMoved || x / 8 < s.dx / 8;
                ASSERT_TRUE(!here || bit == bits.at(fx, fy)) << s.dx << ' ' << s.dy << ": " << x << ' ' << y;
                ASSERT_TRUE(!kept || bit == 1) << s.dx << ' ' << s.dy << ": " << x << ' ' << y;
                ASSERT_EQ(movedBytes[static_cast<size_t>(y * width + x)], here ? bytes.at(fx, fy) : 77);
            }
        if (std::abs(s.dx) >= width || std::abs(s.dy) >= height) continue;
        // Onto itself: the same where something was moved to.
        ASSERT_EQ(KME_Translate_Grad(nullptr, bytes.all.data(), bytes.all.data(), width, height, width, 0, 0),
                  TOV_OK);
        std::vector<uint8_t> self = bytes.all;
        ASSERT_EQ(KME_Translate_Grad(nullptr, self.data(), self.data(), width, height, width, s.dx, s.dy),
                  TOV_OK);
        for (size_t i = 0; i < self.size(); ++i)
            ASSERT_EQ(self[i], movedBytes[i] == 77 ? bytes.all[i] : movedBytes[i]);
    }
    std::vector<uint8_t> map = bits.packed();
    EXPECT_EQ(test::failEachAllocation(
                  [&] { return KME_Translate(nullptr, map.data(), map.data(), 0, height, stride, 1, 0); }),
              1);
}

TEST(CountNonZero, LeavesOutTheMarginAndWhatAShiftBringsIn) {
    Samples bits(107, 53, 1), bytes(107, 53, 3);
    const std::vector<uint8_t> packed = bits.packed();
    for (const HdrShift s : kShifts)
        for (const int tiles : {1, 4}) {
            uint32_t set = 0, signs = 0;
            // Four tiles a side measure 26 x 13 each and cover 104 x 52; the last three columns
            // and the last row belong to no tile.
            const int w = 107 / tiles, h = 53 / tiles;
            for (int y = 0; y < tiles * h; ++y)
                for (int x = 0; x < tiles * w; ++x) {
                    // Positions are taken within the tile, so a shift never brings in samples of
                    // its neighbour.
                    const int fx = x % w - s.dx, fy = y % h - s.dy, tx = x % w, ty = y % h;
                    // With side 26, margin 1 and a shift of 9, columns 10 to 24 count: 10 comes
                    // from column 1, and 25 is border.
                    const auto inside = [](int a, int side, int m) { return a >= m && a < side - m; };
                    // Counted: at least a margin away from both borders, before and after the shift.
                    if (inside(tx, w, 1) && inside(fx, w, 1) && inside(ty, h, 1) && inside(fy, h, 1))
                        set += bits.at(x, y);
                    // Bytes add their table entry, and keep the margin of 2 that the call below
                    // passes last.
                    if (inside(tx, w, 2) && inside(fx, w, 2) && inside(ty, h, 2) && inside(fy, h, 2))
                        signs += KME_Bit_Table[bytes.at(x, y)];
                }
            EXPECT_EQ(KME_CountNonZero(packed.data(), 107, 53, 14, KME_Bit_Table, s.dx, s.dy, tiles > 1), set)
                << s.dx << ' ' << s.dy << ' ' << tiles;
            EXPECT_EQ(KME_CountNonZero_Grad(bytes.all.data(), 107, 53, 107, KME_Bit_Table, s.dx, s.dy,
                                            tiles > 1, 2),
                      signs)
                << s.dx << ' ' << s.dy << ' ' << tiles;
        }
}

TEST(ShiftSearch, FindsTheShiftAroundAGuess) {
    for (const bool gradients : {false, true}) {
        Samples frame(96, 64, gradients ? 3 : 1), reference = frame;
        // Adding the size before % keeps the operand from going negative: column 0 takes column
        // 91. The reference is the frame moved by (5, -4), wrapped around at the borders.
        for (int y = 0; y < 64; ++y)
            for (int x = 0; x < 96; ++x) reference.at(x, y) = frame.at((x + 96 - 5) % 96, (y + 64 + 4) % 64);
        const auto search = [&](const Samples& r, HdrShift guess, int kind) {
            // Copied because packed() isn't const while r is. The frame is captured by reference,
            // so searches after the fill below see the emptied one.
            Samples f = frame, other = r;
            const std::vector<uint8_t> a = gradients ? other.all : other.packed(),
                                       b = gradients ? f.all : f.packed();
            std::vector<uint8_t> moved(a.size());
            return searchAround(
                {a.data(), b.data(), moved.data(), {96, 64, gradients ? 96 : 12, kind}, gradients}, guess,
                guess);
        };
        // The guess is one off in both directions. The samples that wrapped around must stay out
        // of the count, or differences would remain.
        for (const int kind : {0, 2}) {
            const FoundShift found = search(reference, {4, -3}, kind);
            EXPECT_EQ(found.shift.dx, 5);
            EXPECT_EQ(found.shift.dy, -4);
            EXPECT_EQ(found.differences, 0u);
        }
        // Of equals the first: flat maps match everywhere.
        std::fill(frame.all.begin(), frame.all.end(), 0);
        // With no differences anywhere, the candidate one step left of and above the guess wins.
        EXPECT_EQ(search(frame, {2, 2}, 0).shift.dx, 1);
        EXPECT_EQ(search(frame, {2, 2}, 0).shift.dy, 1);
        // Nothing overlaps: the guess stays.
        EXPECT_EQ(search(frame, {95, 0}, 0).shift.dx, 95);
        EXPECT_GT(search(frame, {95, 0}, 0).differences, 0u);
    }
}

TEST(MapOperations, CombineByteByByte) {
    const uint8_t a[] = {1, 2, 3, 4, 5, 6}, b[] = {3, 3, 3, 8, 8, 8};
    uint8_t out[6];
    KME_XOR(a, b, out, 0, 2, 3);
    EXPECT_EQ(out[0], 2);
    EXPECT_EQ(out[5], 14);
    KME_OR(a, b, out, 0, 2, 3);
    EXPECT_EQ(out[1], 3);
    EXPECT_EQ(out[3], 12);
    std::fill_n(out, 6, uint8_t{99});
    KME_XOR_Grad(a, b, out, 0, 2, 3, -2, 1);  // only the last of b's first row lands on a
    // Position (0, 1) pairs a[3], which is 4, with b at (0 + 2, 1 - 1), which is 3. The others
    // have no partner and keep 99.
    const uint8_t expected[] = {99, 99, 99, 4 ^ 3, 99, 99};
    EXPECT_TRUE(std::equal(out, out + 6, expected));
}

}  // namespace
}  // namespace tov
