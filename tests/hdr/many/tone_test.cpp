/*
 * Builds the tone, saturation, exposure and gain tables and compares them with values worked out
 * by hand, then turns merged 16-bit rows into 8-bit pictures with such tables. Levels have 12
 * bits, 2048 is neutral chroma and a gain of 1024 is one. The tables live in the context and are
 * rebuilt in place, so two tests build them again to show that nothing is carried over from
 * earlier settings.
 */
#include <gtest/gtest.h>

#include <vector>

#include "hdr/many/tone_gain.h"
#include "hdr/many/tone_tables.h"
#include "support/hdr/many_frames.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

using test::Context;

TEST(ToneTables, LeaveGreyAndLevelsWhenNothingIsAsked) {
    const Context c = test::makeContext();
    ASSERT_EQ(KME_InitContrastTable(c.get(), 0, 0), TOV_OK);
    ASSERT_EQ(KME_InitSaturationTable(c.get(), 0, 0, 0), TOV_OK);
    // Comes after the contrast table, as in the other test that uses both: the check below is on
    // the table as the two calls leave it.
    ASSERT_EQ(KME_SetTonemapDetail(nullptr, c.get(), 0, 0, 0), TOV_OK);
    for (size_t i = 0; i < 4096; ++i) ASSERT_EQ(c->tone.toneTable[i], i >> 4);
    // Saturation is checked around the neutral 2048 and not at the far ends of the table.
    for (size_t i = 1600; i < 2500; ++i) ASSERT_EQ(c->tone.saturationTableA[i], i >> 4);
}

TEST(ToneTables, DontDriftFromShotToShot) {
    const Context c = test::makeContext();
    // Building twice with equal settings must give equal tables. If brightness were added to what
    // the last build left, the second table would be brighter than the first.
    const auto build = [&](int contrast, int brightness) {
        KME_InitContrastTable(c.get(), 0, contrast);
        KME_SetTonemapDetail(nullptr, c.get(), 0, brightness, 0);
        return c->tone.toneTable;
    };
    const auto first = build(20, 20);
    EXPECT_EQ(build(20, 20), first);
    EXPECT_GT(first[1000], build(20, 0)[1000]);
}

TEST(ToneTables, MoveColoursAwayFromGrey) {
    const Context c = test::makeContext();
    KME_InitSaturationTable(c.get(), 0, 50, 0);
    const auto strong = c->tone.saturationTableA;
    EXPECT_EQ(strong[2048], 128);
    // Without extra saturation 2448 would become 153 and 1648 would become 103; a strength of 50
    // has to push them further up and down, while 2048 stays at 128.
    EXPECT_GT(strong[2048 + 400], (2048 + 400) >> 4);
    EXPECT_LT(strong[2048 - 400], (2048 - 400) >> 4);
    // A step down by one level is tolerated, a larger one is not.
    for (size_t i = 1; i < 4096; ++i) ASSERT_GE(strong[i] + 1, strong[i - 1]) << i;
    KME_InitSaturationTableVyr(c.get(), 0, 20);
    EXPECT_EQ(c->tone.saturationTableA[2048], 128);
    EXPECT_NE(c->tone.saturationTableA, c->tone.saturationTableB);
    KME_InitSaturationTable(c.get(), 0, 50, 0);
    EXPECT_EQ(c->tone.saturationTableA, strong) << "made anew after the strong ones";
}

TEST(ToneTables, ExposureCurveBendsWithoutAStep) {
    std::vector<uint16_t> curve(4096);
    KME_CalExposureCurve(0, 0.5, curve.data());
    // Up to 1024 the curve is the plain factor, so 1023 * 0.5 = 511.5 is rounded to 512. Above
    // that it climbs faster: 2048 gives 1252 instead of 1024, and 4095 reaches 4095.
    const std::pair<size_t, int> cases[] = {
        {1000, 500}, {1023, 512}, {1024, 512}, {2048, 1252}, {4095, 4095}};
    for (const auto& [at, wanted] : cases) EXPECT_EQ(curve[at], wanted) << at;
    KME_CalExposureCurve(0, 2, curve.data());
    // A factor of 2 must not double this level; it stays where it was.
    EXPECT_EQ(curve[3000], 3000);
}

/// A map whose gains form a plane: between its cells the line must lie on it.
TEST(ToneGain, GrowsEvenlyBetweenCells) {
    const Context c = test::makeContext();
    std::vector<uint16_t> line(100 + kToneLineRoom);
    toneGainLine(*c, 0, 100, line.data());
    EXPECT_EQ(line[50], 1024) << "without a map";
    // With a table that returns its index, the gains in the line are the map's own values.
    for (size_t i = 0; i < 65536; ++i) c->tone.toneGainTable[i] = static_cast<uint16_t>(i);
    c->toneGainMapWidth = 12;
    c->toneGainMapHeight = 6;
    c->toneGainMap = Buf<int16_t>::alloc(72);
    for (int y = 0; y < 6; ++y)
        for (int x = 0; x < 12; ++x)
            c->toneGainMap[y * 12 + x] = static_cast<int16_t>(1000 + 80 * x + 160 * y);
    for (int y = 4; y < 44; ++y) {
        toneGainLine(*c, y, 100, line.data());
        // A cell is 8 pixels wide and high with its centre at 4, so 80 per column becomes 10 per
        // pixel and 160 per row becomes 20. At (12, 4) that is 1080, the value of cell (1, 0). The
        // loops stay between the centres of the first and last cells.
        for (int x = 4; x < 92; ++x)
            ASSERT_NEAR(line[static_cast<size_t>(x)], 1000 + 10 * (x - 4) + 20 * (y - 4), 1);
        // The last centre is at 4 + 11 * 8 = 92; beyond it there is no neighbour to blend with, so
        // the gain stays constant.
        EXPECT_EQ(line[99], line[93]) << "the last cell goes on";
    }
}

TEST(ToneLines, ScaleLumaAndKeepNeutralChroma) {
    std::vector<uint8_t> levels(4096);
    for (size_t i = 0; i < 4096; ++i) levels[i] = static_cast<uint8_t>(i >> 4);
    // With its gain of 2 the first luma ends where an 8192 would, at 8192 / 64 = 128; 16000 keeps
    // its value and gives 250.
    const uint16_t src[] = {4096, 8192, 16000, 8192}, gain[] = {2048, 1024};
    uint8_t dst[4];
    KME_TonemapYUYV422_Line(0, 0, 2, src, 0, dst, levels.data(), levels.data(), gain);
    const uint8_t wanted[] = {128, 128, 250, 128};
    EXPECT_TRUE(std::equal(wanted, wanted + 4, dst));
    KME_TonemapYUYV422_Line1(0, 0, 2, src, 0, dst, levels.data(), levels.data(), gain);
    EXPECT_EQ(dst[1], 128);
    const uint16_t colour[] = {4096, 9000}, luma[] = {1000, 1000};
    uint8_t out[2], chroma[2];
    KME_TonemapNV21NV12_Line(0, 0, 2, luma, colour, 0, out, chroma, levels.data(), levels.data(), gain);
    // Doubled by the gain this would be 128, so 64 proves that chroma goes through its table
    // alone.
    EXPECT_EQ(chroma[0], 64);
    EXPECT_EQ(chroma[1], 140);
}

/// Merged rows of a grey ramp in both arrangements become the same picture, whoever does which half.
TEST(ToneStages, FinishBothHalvesAlike) {
    constexpr int kWidth = 96, kHeight = 272;
    const Context c = test::makeContext();
    KME_InitContrastTable(c.get(), 0, 0);
    KME_InitSaturationTable(c.get(), 0, 0, 0);
    std::vector<uint16_t> even(kWidth * kHeight), odd(kWidth * kHeight), chroma(kWidth * kHeight, 8192);
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
            (y % 2 ? odd : even)[static_cast<size_t>(y / 2 * kWidth + x)] =
                static_cast<uint16_t>(40 * (x + y));
    c->mergedEvenRows = even.data();
    c->mergedOddRows = odd.data();
    c->mergedEvenChroma = c->mergedOddChroma = {chroma.data(), nullptr};
    c->mergedLumaPitch = c->mergedChromaPitch1 = kWidth;
    // Row 128 of 272 parts the work of the two stages, so the last pixel, checked below, lies in
    // the second part.
    c->toneSplitRow = 128;
    std::vector<uint8_t> luma(kWidth * kHeight), pairs(kWidth * kHeight / 2);
    const auto stage = [&](auto f, KmeProgressCallback callback) {
        return f(nullptr, c.get(), nullptr, kWidth, kHeight, kWidth, luma.data(), kWidth, pairs.data(), 0,
                 callback, nullptr, 0);
    };
    ASSERT_EQ(KME_TonemapNV21NV12_Local(nullptr, c.get(), nullptr, kWidth, kHeight, kWidth, luma.data(),
                                        kWidth, pairs.data(), 0, nullptr, nullptr, 0),
              TOV_OK);
    EXPECT_EQ(stage(KME_TonemapNV21NV12_stage2, [](int32_t, int32_t, void*) { return 6; }), 6);
    EXPECT_EQ(luma.back(), 0);
    ASSERT_EQ(stage(KME_TonemapNV21NV12_stage1, nullptr), TOV_OK);
    EXPECT_EQ(luma.back(), 0);
    ASSERT_EQ(stage(KME_TonemapNV21NV12_stage2, nullptr), TOV_OK);
    for (uint8_t v : pairs) ASSERT_EQ(v, 128);
    for (int y = 1; y < kHeight; ++y)
        for (int x = 1; x < kWidth; ++x) {
            const auto i = static_cast<size_t>(y * kWidth + x);
            ASSERT_GE(luma[i], luma[i - 1]) << x << ' ' << y;
            ASSERT_GE(luma[i], luma[i - kWidth]) << x << ' ' << y;
        }
    EXPECT_GT(luma.back(), 230);
}

}  // namespace
}  // namespace tov
