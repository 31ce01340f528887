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
    EXPECT_EQ(c->evMiddleIndex, 0);
    EXPECT_EQ(c->evLargestIndex, 1);
    EXPECT_EQ(c->evSmallestIndex, 2);
    EXPECT_EQ(c->fallbackCode, 0);
    EXPECT_FALSE(c->localDxGrids[kReference]);
    for (HdrRole role : {kDarkest, kBrightest}) {
        const scene::Exposure& e = exposures[static_cast<size_t>(c->frameOf(role))];
        for (int row = 1; row < c->localGridRows - 1; ++row)
            for (int col = 1; col < c->localGridCols - 1; ++col) {
                const double x = 256 * (col - 0.5), y = 256 * (row - 0.5);
                const auto there = e.place(x, y, 1600, 1200);
                const int64_t node = int64_t{row} * c->localGridCols + col;
                ASSERT_NEAR(c->localDxGrids[role][node], x - there[0], 1.5)
                    << role << ' ' << col << ' ' << row;
                ASSERT_NEAR(c->localDyGrids[role][node], y - there[1], 1.5)
                    << role << ' ' << col << ' ' << row;
            }
    }
}

TEST(Registration, RefusesDamagedLists) {
    const Context c = test::makeContext();
    ManyFrames f(256, 192, {{}, {.light = 0.5}, {.light = 2}});
    const auto with = [&](auto damage) {
        auto frames = f.frames;
        damage(frames);
        return KME_PostProcessFrames(nullptr, c.get(), frames.data(), 3, nullptr);
    };
    EXPECT_EQ(with([](auto& g) { g[1].planes[1] = nullptr; }), TOV_INVALID);
    EXPECT_EQ(with([](auto& g) { g[2].width -= 2; }), TOV_INVALID);
    EXPECT_EQ(with([](auto& g) { g[1].format = TOV_NV12; }), TOV_INVALID);
    EXPECT_EQ(with([](auto& g) { g[0].pitches[0] = 10; }), TOV_INVALID);
    EXPECT_EQ(with([](auto& g) { g[0].format = g[1].format = g[2].format = 0x123; }), TOV_UNSUPPORTED);
    EXPECT_EQ(KME_PostProcessFrames(nullptr, c.get(), nullptr, 3, nullptr), TOV_INVALID);
    EXPECT_EQ(KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), 4, nullptr), TOV_INVALID);
    EXPECT_EQ(KME_PostProcessFrames(nullptr, nullptr, f.frames.data(), 3, nullptr), TOV_INVALID);
    EXPECT_EQ(registerAll(c, f), TOV_OK);
}

TEST(Registration, MarksFramesThatShowSomethingElse) {
    const Context c = test::makeContext();
    ManyFrames f(640, 480, {{}, {.light = 0.5}, {.light = 2}});
    for (int y = 0; y < 480; ++y)
        std::fill_n(f.frames[1].planes[0] + y * f.frames[1].pitches[0], 640,
                    static_cast<uint8_t>(30 + y / 100));
    ASSERT_EQ(registerAll(c, f), TOV_OK);
    EXPECT_EQ(c->misaligned[1], 1);
    EXPECT_EQ(c->fallbackCode, 5);
    const ManyFrames good(640, 480, {{}, {.light = 0.5}, {.light = 2}});
    ASSERT_EQ(registerAll(c, good), TOV_OK);
    EXPECT_EQ(c->fallbackCode, 0) << "nothing of the last shot is left";
}

TEST(Registration, SaysWhenMemoryRunsOut) {
    const ManyFrames f(256, 192, {{}, {.light = 0.5}});
    const Context c = test::makeContext();
    EXPECT_GT(
        test::failEachAllocation([&] { return registerAll(c, f) == TOV_NO_MEMORY ? TOV_NO_MEMORY : TOV_OK; }),
        10);
    KmeExpContext* none = nullptr;
    const test::FailAllocation fail(1);
    EXPECT_EQ(KME_EXP_Init(nullptr, 0, &none), TOV_NO_MEMORY);
    EXPECT_EQ(none, nullptr);
}

}  // namespace
}  // namespace tov
