/*
 * Runs the whole registration on drawn frames and reads the outcome from the context: which frame
 * is dark, middle or bright, the grids of shifts, and the fallback code. Frames that don't fit
 * together still give TOV_OK with a fallback code, while formats that can't be merged and lack of
 * memory are told by the status. Some tests use one context for several shots, so each run has to
 * replace what the last one left.
 */
#include "hdr/motion/registration.h"

#include <gtest/gtest.h>

#include <cmath>

#include "support/fail.h"
#include "support/hdr/many_frames.h"

namespace tov {
namespace {

using test::Context;
using test::ManyFrames;

int32_t registerAll(const Context& c, const ManyFrames& f) {
    return KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), f.count(), nullptr);
}

TEST(Registration, OrdersAndAlignsFramesFromAMovingHand) {
    const auto exposures = test::handHeldExposures();
    const ManyFrames f(1600, 1200, exposures);
    const Context c = test::makeContext();
    ASSERT_EQ(registerAll(c, f), TOV_OK);
    EXPECT_EQ(c->exposures.evMiddleIndex, 0);
    EXPECT_EQ(c->exposures.evLargestIndex, 1);
    EXPECT_EQ(c->exposures.evSmallestIndex, 2);
    EXPECT_EQ(c->outcome.fallbackCode, 0);
    // The reference doesn't move, so it gets no grid.
    EXPECT_FALSE(c->shifts.localDxGrids[kReference]);
    for (size_t k = 0; k < 3; ++k) {  // as they are once they have been moved
        // Counted afresh from the reduced frames, so histograms taken before the frames were moved
        // would not match.
        HdrHistogram levels{};
        const Plane<const uint8_t> luma = c->work.reducedFrames[k].plane();
        for (int y = 0; y < luma.height; ++y)
            for (int x = 0; x < luma.width; ++x) ++levels[luma.at(x, y)];
        EXPECT_EQ(c->exposures.frameHistograms[0][k], levels) << k;
        EXPECT_NEAR(c->exposures.frameEvQ10[k], 1024 * c->exposures.frameEvs[k], 1) << k;
    }
    for (HdrRole role : {kDarkest, kBrightest}) {
        const scene::Exposure& e = exposures[static_cast<size_t>(c->frameOf(role))];
        // The outer nodes are left out: node 0 would stand for x = -128, outside the frame.
        for (int row = 1; row < c->shifts.localGridRows - 1; ++row)
            for (int col = 1; col < c->shifts.localGridCols - 1; ++col) {
                // Node 1 stands for the middle of the first block of 256 pixels, x = 128, node 2
                // for 384.
                const double x = 256 * (col - 0.5), y = 256 * (row - 0.5);
                const auto there = e.place(x, y, 1600, 1200);
                const int64_t node = int64_t{row} * c->shifts.localGridCols + col;
                // The grid holds how far the frame has to move back: a point seen at x + 3 needs
                // -3.
                ASSERT_NEAR(c->shifts.localDxGrids[role][node], x - there[0], 1.5)
                    << role << ' ' << col << ' ' << row;
                ASSERT_NEAR(c->shifts.localDyGrids[role][node], y - there[1], 1.5)
                    << role << ' ' << col << ' ' << row;
            }
    }
}

TEST(Registration, RefusesWhatCantBeMerged) {
    const Context c = test::makeContext();
    ManyFrames f(256, 192, {{}, {.light = 0.5}, {.light = 2}});
    // UYVY is refused here although the pyramid search can read it.
    for (uint32_t format : std::initializer_list<uint32_t>{0x123, TOV_UYVY, TOV_I444, TOV_GRAY8}) {
        // Only the format changes while the pixels stay, so nothing else can be the cause of the
        // refusal.
        for (auto& frame : f.frames) frame.format = format;
        EXPECT_EQ(registerAll(c, f), TOV_UNSUPPORTED) << std::hex << format;
    }
}

TEST(Registration, MarksFramesThatShowSomethingElse) {
    const Context c = test::makeContext();
    // 40 pixels are too far for a frame 640 wide, and frame 1 alone is marked.
    const ManyFrames apart(640, 480, {{}, {.light = 0.5, .dx = 40}, {.light = 2}});
    ASSERT_EQ(registerAll(c, apart), TOV_OK);
    EXPECT_EQ(c->alignment.misaligned[1], 1);
    EXPECT_EQ(c->outcome.fallbackCode, 5);
    const ManyFrames good(640, 480, {{}, {.light = 0.5}, {.light = 2}});
    ASSERT_EQ(registerAll(c, good), TOV_OK);
    EXPECT_EQ(c->outcome.fallbackCode, 0) << "nothing of the last shot is left";
}

/// Levels of the sea below the evening sky, with boats on the horizon, or of a wall with a picture.
int plainLevel(bool sea, int x, int y) {
    // The picture is a square of 80 pixels, the only thing on the wall that shows a shift.
    if (!sea) return x >= 100 && x < 180 && y >= 120 && y < 200 ? 50 : 130;
    // Boats are 32 wide and repeat every 96 pixels, 24 rows high above the horizon at row 264.
    // Left of 0 the remainder is negative and gives sky; for the 16 columns needed here the
    // pattern has no boat either.
    return y >= 240 && y < 264 && x % 96 >= 32 && x % 96 < 64 ? 30 : y < 264 ? 150 : 80;
}

TEST(Registration, AlignsPlainScenes) {
    constexpr int kShift = 16;
    for (const bool sea : {true, false})
        for (const int shift : {0, kShift}) {
            const ManyFrames f(640, 480, {{}, {}, {}});
            // Luma is overwritten by hand with factors 1, 0.7 and 1.4. The brightest level, 150 *
            // 1.4 = 210, stays below 255, so nothing is clipped.
            for (int k = 0; k < 3; ++k)
                for (int y = 0; y < 480; ++y)
                    for (int x = 0; x < 640; ++x)
                        f.frames[static_cast<size_t>(k)].planes[0][y * 640 + x] =
                            static_cast<uint8_t>((k == 1   ? 0.7
                                                  : k == 2 ? 1.4
                                                           : 1) *
                                                 plainLevel(sea, x - (k == 1 ? shift : 0), y));
            const Context c = test::makeContext();
            ASSERT_EQ(registerAll(c, f), TOV_OK);
            EXPECT_EQ(c->outcome.fallbackCode, 0) << sea << ' ' << shift;
            // Frame 1 shows at x what the scene has at x - 16, so it has to move by -16. The index
            // is that of row 1, column 1.
            EXPECT_NEAR(c->shifts.localDxGrids[kDarkest][c->shifts.localGridCols + 1], -shift, 1) << sea;
            EXPECT_NEAR(c->shifts.localDyGrids[kDarkest][c->shifts.localGridCols + 1], 0, 1) << sea;
        }
}

TEST(Registration, SaysWhenMemoryRunsOut) {
    const ManyFrames f(256, 192, {{}, {.light = 0.5}});
    const Context c = test::makeContext();
    // Any status but TOV_NO_MEMORY counts as success here. More than 10 allocations have to have
    // failed, so the loop can't pass without having tried them.
    EXPECT_GT(
        test::failEachAllocation([&] { return registerAll(c, f) == TOV_NO_MEMORY ? TOV_NO_MEMORY : TOV_OK; }),
        10);
    KmeExpContext* none = nullptr;
    // Makes the very first allocation fail; the caller's pointer has to stay null then.
    const test::FailAllocation fail(1);
    EXPECT_EQ(KME_EXP_Init(nullptr, 0, &none), TOV_NO_MEMORY);
    EXPECT_EQ(none, nullptr);
}

}  // namespace
}  // namespace tov
