/*
 * Aligns three frames whose shifts are known and checks both parts of the answer: one shift per
 * frame for the whole picture, and what is left over in the grids of the context. Each context is
 * registered first, since the alignment works on what registration puts there. The four shifts are
 * dx and dy of the darkest frame, then dx and dy of the brightest.
 */
#include "hdr/motion/global_shift.h"

#include <gtest/gtest.h>

#include "support/fail.h"
#include "support/hdr/shifted_frames.h"
#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

using test::ShiftedFrames;

constexpr std::array<double, 3> kLight = {1.6, 0.5, 3};  ///< highlights and shadows: both others are needed

/// Registered, as if nothing had been aligned yet.
test::Context contextOf(const ShiftedFrames& f) {
    test::Context c = test::makeContext();
    EXPECT_EQ(KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), 3, nullptr), TOV_OK);
    // Registration aligns too and may leave a code of its own. Cleared, a code seen later comes
    // from the call under test.
    c->outcome.fallbackCode = 0;
    return c;
}

int32_t align(const test::Context& c, const ShiftedFrames& f, std::array<int32_t, 4>& shifts, int count = 3) {
    return KME_AlignmentByRef_Global(nullptr, c.get(), f.frames.data(), count, shifts.data(), nullptr,
                                     nullptr);
}

TEST(GlobalShift, FindsEvenShiftsOfThreeExposuresExactly) {
    for (const std::array<int, 4>& moved : {std::array{0, 0, 0, 0}, {14, -6, -22, 8}, {-38, 2, 4, 30}}) {
        const ShiftedFrames f(1200, 900, moved, kLight);
        const test::Context c = contextOf(f);
        std::array<int32_t, 4> found{};
        ASSERT_EQ(align(c, f, found), TOV_OK);
        EXPECT_EQ(found, moved);
        EXPECT_EQ(c->outcome.fallbackCode, 0);
        // Even shifts are found whole, so nothing may be left for the grids of either frame.
        for (HdrRole role : {kDarkest, kBrightest})
            for (const Buf<int32_t>* grid : {&c->shifts.localDxGrids[role], &c->shifts.localDyGrids[role]})
                EXPECT_TRUE(std::all_of(grid->begin(), grid->end(), [](int32_t rest) { return rest == 0; }))
                    << role;
    }
}

TEST(GlobalShift, LeavesTheOddPixelToTheBlocks) {
    const ShiftedFrames f(1200, 900, {13, -6, -22, 9}, kLight);
    const test::Context c = contextOf(f);
    std::array<int32_t, 4> found{};
    ASSERT_EQ(align(c, f, found), TOV_OK);
    // Row 2, column 2, which keeps clear of the border of the grid.
    const int64_t node = 2 * c->shifts.localGridCols + 2;
    // Only the sum is fixed: a shift of 12 with a rest of 1 is as good as 14 with -1.
    EXPECT_EQ(found[0] + c->shifts.localDxGrids[kDarkest][node], 13);
    EXPECT_EQ(found[3] + c->shifts.localDyGrids[kBrightest][node], 9);
}

TEST(GlobalShift, MeasuresBothEdgesByThemselves) {
    ShiftedFrames f(1200, 900, {0, 0, 0, 0}, kLight);
    const ShiftedFrames left(1200, 900, {-2, 0, 0, 0}, kLight), right(1200, 900, {2, 0, 0, 0}, kLight);
    // The outer 300 columns on each side come from frames moved by -2 and 2; the 600 in the middle
    // stay unmoved.
    for (int64_t row = 0; row < 900 * 1200; row += 1200) {
        std::copy_n(left.pixels[1].data() + row, 300, f.pixels[1].data() + row);
        std::copy_n(right.pixels[1].data() + row + 900, 300, f.pixels[1].data() + row + 900);
    }
    const test::Context c = contextOf(f);
    std::array<int32_t, 4> found{};
    ASSERT_EQ(align(c, f, found), TOV_OK);
    const int32_t* const row = c->shifts.localDxGrids[kDarkest].data() + 2 * c->shifts.localGridCols;
    // The unmoved middle decides the shift of the whole frame, so the edges show up in the grid
    // alone.
    EXPECT_EQ(found[0], 0);
    EXPECT_EQ(row[1], -2);
    EXPECT_EQ(row[c->shifts.localGridCols - 3], 2);
}

TEST(GlobalShift, GivesUpOnFramesThatAreTooFarApart) {
    const ShiftedFrames f(640, 480, {58, 0, 0, 0}, kLight);
    const test::Context c = contextOf(f);
    std::array<int32_t, 4> found{};
    // Giving up is no error: the status stays TOV_OK and the fallback code tells the caller.
    ASSERT_EQ(align(c, f, found), TOV_OK);
    EXPECT_EQ(c->outcome.fallbackCode, 5);
}

TEST(GlobalShift, LeavesOtherSetsAloneAndSaysWhenMemoryRunsOut) {
    const ShiftedFrames f(320, 256, {2, 0, 0, 2}, kLight);
    const test::Context c = contextOf(f);
    // Sevens show whether the call for two frames writes any result.
    std::array<int32_t, 4> found{7, 7, 7, 7};
    EXPECT_EQ(align(c, f, found, 2), TOV_OK);
    EXPECT_EQ(found[0], 7);
    test::failEachAllocation([&](auto fromHere) {
        // Built anew each round and before `fromHere`, because registration has to succeed and
        // only the allocations of the alignment are meant to fail.
        const test::Context fresh = contextOf(f);
        fromHere();
        return align(fresh, f, found);
    });
    // What the callback returns, if not 0, comes back as the status.
    const auto stop = [](int32_t, int32_t, void*) { return 6; };
    EXPECT_EQ(KME_AlignmentByRef_Global(nullptr, c.get(), f.frames.data(), 3, found.data(), stop, nullptr),
              6);
}

}  // namespace
}  // namespace tov
