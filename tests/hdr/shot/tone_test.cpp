/*
 * Builds tone, saturation and exposure tables and lines of tone gain through the toolkit's calls,
 * and compares chosen entries with worked values. The table builders write into the context they
 * are given, so within a test the order of calls matters, and a result must be kept before the
 * next build. Tables take 12-bit input (4096 entries); a neutral tone or saturation entry is the
 * input shifted down to 8 bits.
 */
#include <gtest/gtest.h>

#include <vector>

#include "hdr/shot/tone_gain.h"
#include "hdr/shot/tone_tables.h"
#include "support/hdr/many_frames.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

using test::Context;

TEST(ToneTables, LeaveGreyAndLevelsWhenNothingIsAsked) {
    const Context c = test::makeContext();
    ASSERT_EQ(KME_InitContrastTable(c.get(), 0, 0), TOV_OK);
    ASSERT_EQ(KME_InitSaturationTable(c.get(), 0, 0, 0), TOV_OK);
    ASSERT_EQ(KME_SetTonemapDetail(nullptr, c.get(), 0, 0, 0), TOV_OK);
    for (size_t i = 0; i < 4096; ++i) ASSERT_EQ(c->tone.toneTable[i], i >> 4);
    for (size_t i = 1600; i < 2500; ++i) ASSERT_EQ(c->tone.saturationTableA[i], i >> 4);
}

TEST(ToneTables, DontDriftFromShotToShot) {
    const Context c = test::makeContext();
    const auto build = [&](int contrast, int brightness) {
        KME_InitContrastTable(c.get(), 0, contrast);
        KME_SetTonemapDetail(nullptr, c.get(), 0, brightness, 0);
        return c->tone.toneTable;
    };
    const auto first = build(20, 20);
    // Runs on the context that the build above has filled: a builder that worked on from the table
    // it finds would apply 20 and 20 twice.
    EXPECT_EQ(build(20, 20), first);
    EXPECT_GT(first[1000], build(20, 0)[1000]);
}

TEST(ToneTables, MoveColoursAwayFromGrey) {
    const Context c = test::makeContext();
    KME_InitSaturationTable(c.get(), 0, 50, 0);
    const auto strong = c->tone.saturationTableA;
    EXPECT_EQ(strong[2048], 128);
    // Neutral would be 153 at 2448 and 103 at 1648, so stronger colours lie above the one and
    // below the other.
    EXPECT_GT(strong[2048 + 400], (2048 + 400) >> 4);
    EXPECT_LT(strong[2048 - 400], (2048 - 400) >> 4);
    for (size_t i = 1; i < 4096; ++i) ASSERT_GE(strong[i] + 1, strong[i - 1]) << i;
    KME_InitSaturationTableVyr(c.get(), 0, 20);
    EXPECT_EQ(c->tone.saturationTableA[2048], 128);
    EXPECT_NE(c->tone.saturationTableA, c->tone.saturationTableB);
    KME_InitSaturationTable(c.get(), 0, 50, 0);
    EXPECT_EQ(c->tone.saturationTableA, strong) << "made anew after the strong ones";
}

TEST(ToneTables, AddTheColourThatTheHostAsksFor) {
    const test::ManyFrames f(128, 96, {{}, {.light = 0.5}});
    const Context c = test::makeContext();
    ASSERT_EQ(KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), 2, nullptr), TOV_OK);
    c->toneParams.saturationOffset = 100;
    ASSERT_EQ(KME_TonePreStage(nullptr, c.get(), f.frames.data(), f.frames.data()), TOV_OK);
    const auto strongest = c->tone.saturationTableA;
    // Writes the same table again, which is why `strongest` is taken first.
    KME_InitSaturationTable(c.get(), 0, 100, 0);
    EXPECT_EQ(strongest, c->tone.saturationTableA);
}

TEST(ToneTables, ExposureCurveBendsWithoutAStep) {
    std::vector<uint16_t> curve(4096);
    KME_CalExposureCurve(0, 0.5, curve.data());
    // Halving alone would take 2048 to 1024; 1252 shows the curve already bending up towards 4095,
    // which keeps its value.
    const std::pair<size_t, int> cases[] = {
        {1000, 500}, {1023, 512}, {1024, 512}, {2048, 1252}, {4095, 4095}};
    for (const auto& [at, wanted] : cases) EXPECT_EQ(curve[at], wanted) << at;
    KME_CalExposureCurve(0, 2, curve.data());
    EXPECT_EQ(curve[3000], 3000);
}

/// A map whose gains form a plane: between its cells the line must lie on it.
TEST(ToneGain, GrowsEvenlyBetweenCells) {
    const Context c = test::makeContext();
    std::vector<uint16_t> line(100 + kToneLineRoom);
    // Made before the map exists and used again after it is set, so it has to see later changes to
    // the context.
    const ToneGains gains = {c->gain, c->tone.toneGainTable.data()};
    toneGainLine(gains, 0, 100, line.data());
    EXPECT_EQ(line[50], 1024) << "without a map";
    // Each gain maps to itself, so the line shows the interpolated gains directly.
    for (size_t i = 0; i < 65536; ++i) c->tone.toneGainTable[i] = static_cast<uint16_t>(i);
    c->gain.toneGainMapWidth = 12;
    c->gain.toneGainMapHeight = 6;
    c->gain.toneGainMap = Buf<int16_t>::alloc(72);
    for (int y = 0; y < 6; ++y)
        for (int x = 0; x < 12; ++x)
            c->gain.toneGainMap[y * 12 + x] = static_cast<int16_t>(1000 + 80 * x + 160 * y);
    // Gains rise by 80 a cell and 10 a pixel, so a cell spans 8 pixels and its value holds at its
    // fifth: x = 12, y = 4 gives 1080, cell 1 exactly. The loops end at the last such points, 4 +
    // 11 * 8 = 92 and 4 + 5 * 8 = 44.
    for (int y = 4; y < 44; ++y) {
        toneGainLine(gains, y, 100, line.data());
        for (int x = 4; x < 92; ++x)
            ASSERT_NEAR(line[static_cast<size_t>(x)], 1000 + 10 * (x - 4) + 20 * (y - 4), 1);
        EXPECT_EQ(line[99], line[93]) << "the last cell goes on";
    }
}

}  // namespace
}  // namespace tov
