/*
 * Checks how the cells of a block are shared out between the reference, the darkest and the
 * brightest frame. The fixture keeps a context with tone limits and lookup tables; weigh() fills
 * block slot 0 with flat levels, runs a classifier over it and reads back the weights of one cell.
 * Further tests cover the steps around that: the cell means a slot starts from, the pixel
 * differences, which are compared with a plain loop, and the flags for bright spots.
 */
#include "hdr/light/cell_weights.h"

#include <gtest/gtest.h>

#include <numeric>

#include "hdr/light/cell_maps.h"
#include "support/hdr/cell_grid.h"
#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

// A block has 8 by 8 cells, so a cell is 32 pixels wide and high. kFull is the weight of a frame
// that has a cell to itself.
constexpr int kBlock = 256, kFull = 256;

class CellWeights : public ::testing::Test {
  protected:
    CellWeights() {
        // With identity tables a level in another frame stands for the same level in the
        // reference, so differences can be read straight from the numbers in the tests.
        std::iota(c_->align.toReference[kDarkest].begin(), c_->align.toReference[kDarkest].end(), uint8_t{0});
        c_->align.toReference[kBrightest] = c_->align.toReference[kDarkest];
        // The highlight ramp runs from 224 to 240, the shadow ramp from 50 to 82. 232 and 66 lie
        // halfway, which is why the cases with these levels split a cell 128 to 128.
        c_->align.tone = {240, 224, 16, 50, 82, 8};
        slot().valid = {0, 0, kBlock, kBlock};
    }
    BlockSlot& slot() { return c_->align.slots[0]; }

    /// Levels of a whole block, brought to the reference's brightness. Returns the weights of its middle.
    std::array<int, 3> weigh(int own, int dark, int bright, int colour = 0, bool quick = false) {
        const std::vector<uint8_t> r(kBlock * kBlock, static_cast<uint8_t>(own)),
            d(kBlock * kBlock, static_cast<uint8_t>(dark)), b(kBlock * kBlock, static_cast<uint8_t>(bright));
        // Levels go in twice, as cell means in the slot and as pixels. For the brightest frame
        // this helper sets the pixels alone.
        slot().luma[kReference].fill(static_cast<int16_t>(own));
        slot().luma[kDarkest].fill(static_cast<int16_t>(dark));
        // The colour difference goes in negative, so the case with 30 holds only if values below
        // zero count as a difference.
        slot().colour[0].fill(static_cast<int16_t>(-colour));
        const auto classify = quick ? KME_CalDifference_For_3_fast : KME_CalDifference_For_3_Old;
        EXPECT_EQ(classify(c_.get(), 8, 8, r.data(), d.data(), b.data(), 0, 0, 0, kBlock, kBlock, kBlock, 0,
                           0, 0, 0, 0),
                  TOV_OK);
        std::array<int, 3> w;
        // Cell 27 is row 3, column 3, away from the edges of the block. The cast makes a mark that
        // was stored as a large unsigned number negative again, so that it can equal its constant.
        for (size_t k = 0; k < 3; ++k) w[k] = static_cast<int16_t>(slot().weights[k][27]);
        return w;
    }
    test::Context c_ = test::cellContext(16, 16);
};

TEST_F(CellWeights, FollowTheReferencesLevelAndWhatFits) {
    using W = std::array<int, 3>;
    // The weights aren't normalised at this point: the darker midtone has 256 + 112 = 368. Where
    // the frame that would take over a highlight or shadow doesn't fit, the reference gets its
    // full weight back and the other frame carries a mark. At 255 the reference is clipped itself,
    // so a darkest frame at 180 is no contradiction and still takes the cell.
    const struct {
        const char* what;
        int own, dark, bright, colour;
        W expected;
    } cases[] = {
        {"midtone", 150, 150, 150, 0, {kFull, 0, 0}},
        {"darker midtone", 100, 100, 100, 0, {kFull, 0, 4 * 28}},
        {"midtone, dark frame off", 150, 120, 150, 0, {kFull, kMismatch, 0}},
        {"midtone, bright frame off", 150, 150, 120, 0, {kFull, 0, kGhost}},
        {"midtone, bright frame clipped", 150, 150, 250, 0, {kFull, 0, kClipped}},
        {"highlight", 245, 245, 240, 0, {0, kFull, 0}},
        {"highlight, still on the ramp", 232, 232, 240, 0, {128, 128, 0}},
        {"before the ramp", 210, 210, 240, 0, {kFull, 0, 0}},
        {"highlight, dark frame off", 245, 180, 240, 0, {kFull, kMismatch, 0}},
        {"highlight, other colour too", 245, 180, 240, 30, {kFull, kGhost, 0}},
        {"clipped highlight hides what differs", 255, 180, 240, 0, {0, kFull, 0}},
        {"shadow", 30, 25, 30, 0, {0, 0, kFull}},
        {"shadow, on the ramp", 66, 60, 66, 0, {128, 0, 128}},
        {"shadow, bright frame off", 30, 25, 60, 0, {kFull, 0, kGhost}},
        {"shadow, dark frame not darker", 30, 30, 30, 0, {0, kClipped, kFull}},
    };
    for (const auto& t : cases) EXPECT_EQ(weigh(t.own, t.dark, t.bright, t.colour), t.expected) << t.what;
    // This leaves the valid rectangle without width, so even a highlight of 245 stays with the
    // reference.
    slot().valid.right = 0;
    EXPECT_EQ(weigh(245, 245, 240), (W{kFull, 0, 0})) << "no frame but the reference";
}

TEST_F(CellWeights, TheQuickRuleLooksAtOneFrame) {
    using W = std::array<int, 3>;
    // At 245 and 200 the darkest frame is compared, at 30 and 100 the brightest. The other one may
    // be far off without a mark, such as the 10 in the first case. Unlike the full rule, a
    // different colour still gives kMismatch here, not kGhost.
    EXPECT_EQ(weigh(245, 245, 10, 0, true), (W{0, kFull, 0}));
    EXPECT_EQ(weigh(245, 180, 240, 30, true), (W{kFull, kMismatch, 0}));
    EXPECT_EQ(weigh(30, 200, 30, 0, true), (W{0, 0, kFull}));
    EXPECT_EQ(weigh(30, 30, 80, 0, true), (W{kFull, 0, kGhost}));
    EXPECT_EQ(weigh(200, 100, 10, 0, true), (W{kFull, kMismatch, 0}));
    EXPECT_EQ(weigh(100, 10, 130, 0, true), (W{kFull, 0, kGhost}));
}

TEST_F(CellWeights, StartFromTheMeansOfTheBlocksCells) {
    for (int i = 0; i < 16 * 16; ++i) {
        // Cells hold their own index in a grid 16 wide, so a mean tells where it was read: the
        // block at column 8 begins with 8 and ends in row 7, column 15, with 127.
        c_->blocks.blockGrid(0)[i] = static_cast<uint16_t>(i);
        c_->blocks.blockGrid(2)[i] = static_cast<uint16_t>(1000 + i);
    }
    // Starts at 9, so the 0 expected below proves that the call writes it.
    uint32_t bright = 9;
    ASSERT_EQ(KME_CalNormalBlockLum(c_.get(), 8, 8, 1, 0, &bright, 1), TOV_OK);
    const BlockSlot& s = c_->align.slots[1];
    EXPECT_EQ(s.luma[kReference][0], 8);
    EXPECT_EQ(s.luma[kReference][63], 7 * 16 + 15);
    EXPECT_EQ(s.luma[kBrightest][9], 1000 + 16 + 9);
    EXPECT_EQ(bright, 0u);
    std::fill_n(c_->blocks.blockGrid(0), 16 * 16, uint16_t{225});
    KME_CalNormalBlockLum(c_.get(), 8, 8, 0, 1, &bright, 1);
    EXPECT_EQ(bright, 1u);
    EXPECT_EQ(KME_CalNormalBlockLum(c_.get(), 9, 9, 0, 0, &bright, 0), TOV_INVALID);
}

TEST_F(CellWeights, OfTwoFramesTheLevelDecides) {
    c_->frames.frameCount = 2;
    slot().luma[kReference].fill(232);
    // No pixels are passed, so with two frames the weights have to come from the means: 232 is
    // halfway up the highlight ramp and gives 128 to both.
    ASSERT_EQ(
        KME_CalDifference(c_.get(), 8, 8, nullptr, nullptr, nullptr, 0, 0, 0, 256, 256, 256, 0, 0, 0, 0, 0),
        TOV_OK);
    EXPECT_EQ(slot().weights[kReference][0], 128);
    EXPECT_EQ(slot().weights[kDarkest][0], 128);
    EXPECT_EQ(
        KME_CalDifference(c_.get(), 9, 8, nullptr, nullptr, nullptr, 0, 0, 0, 256, 256, 256, 0, 0, 0, 0, 0),
        TOV_INVALID);
}

TEST(CellDifference, CountsEverySecondPixelThatBothFramesShow) {
    constexpr int kSide = 64;
    std::vector<uint8_t> a(kSide * kSide), b(kSide * kSide);
    for (int i = 0; i < kSide * kSide; ++i) {
        a[static_cast<size_t>(i)] = static_cast<uint8_t>(i * 37 >> 3);
        b[static_cast<size_t>(i)] = static_cast<uint8_t>(i * 91 >> 2);
    }
    uint8_t table[256];
    // A table that turns levels round makes a missing or doubled lookup show up in the sums.
    for (int i = 0; i < 256; ++i) table[i] = static_cast<uint8_t>(255 - i);
    for (const int cell : {0, 1, 3})
        for (const HdrShift by : {HdrShift{0, 0}, {3, -4}, {-5, 2}}) {
            uint32_t n = 0, sum = 0, clipped = 0, big = 0;
            for (int y = 16; y <= 30; y += 2)
                for (int x = 16 * cell; x < 16 * (cell + 1); x += 2) {
                    // Columns can leave the other frame: cell 0 with dx 3 loses x = 0 and x = 2,
                    // which leaves 6 * 8 = 48 of 64 pixels. Rows need no check, as y runs from 16
                    // to 30 and moves by at most 4.
                    if (x - by.dx < 0 || x - by.dx >= kSide) continue;
                    // This is the level before the table. Clipping is judged by it, the difference
                    // by what the table makes of it.
                    const int o = b[static_cast<size_t>((y - by.dy) * kSide + x - by.dx)];
                    const int d = std::abs(table[o] - a[static_cast<size_t>(y * kSide + x)]);
                    ++n;
                    sum += static_cast<uint32_t>(d);
                    clipped += o >= 249;
                    big += d > 32;
                }
            uint32_t count, total, saturated, large;
            KME_CalDifference_over_Old(a.data(), kSide - 1, kSide, 14, cell, 16, 16, b.data(), table, by.dx,
                                       by.dy, &count, &total, &saturated, &large);
            EXPECT_EQ((std::array{count, total, saturated, large}), (std::array{n, sum, clipped, big}))
                << cell << ' ' << by.dx;
        }
    // The outputs start at 9 because a call that visits no pixel must still clear them.
    uint32_t count = 9, sum = 9, big = 9;
    KME_CalDifference_low(a.data(), 0, kSide, -1, 0, 0, 16, b.data(), table, 0, 0, 0, 0, &count, &sum, &big,
                          0, 0, nullptr);
    EXPECT_EQ(count + sum + big, 0u);
}

TEST(AverageVariance, FlagsWhatShinesOutOfBrightCells) {
    std::vector<uint8_t> image(32 * 16, 150);
    for (int y = 0; y < 16; ++y) std::fill_n(image.begin() + 32 * y + 16, 4, uint8_t{250});
    const int16_t means[] = {150, 163};
    // A flag of 7 tells a cell that was passed over from one that was set to 0. The first cell is
    // as flat as its mean and keeps the 7.
    uint8_t flags[] = {7, 7};
    KME_CalAverageVariance(means, 2, 1, image.data(), 32, 16, 32, 0, 0, 0, flags);
    EXPECT_EQ(flags[0], 7) << "nothing is brighter than the mean";
    EXPECT_EQ(flags[1], 1);
    // The image is unchanged, so the lower means alone make the difference: now both flags are
    // written, and the old 7 and 1 are gone.
    const int16_t dim[] = {120, 128};
    KME_CalAverageVariance(dim, 2, 1, image.data(), 32, 16, 32, 0, 0, 0, flags);
    EXPECT_EQ(flags[0] + flags[1], 0);
}

}  // namespace
}  // namespace tov
