/*
 * Checks picture statistics and the exposure decisions built on them, with small synthetic
 * pictures whose results can be worked out by hand. The first tests cover histograms, block means,
 * exposure values and chroma averages; the later ones go on to frame roles, stops, shot plans and
 * the exposures of single blocks. Where a layout matters, the same picture goes through planar and
 * packed code and has to give equal results. No fixture is shared: each test makes its own
 * buffers, and a context where a call needs one, so their order doesn't matter.
 */
#include "hdr/shot/statistics.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "support/hdr/many_frames.h"

namespace tov {
namespace {

TEST(Statistics, MeansOfBlocksRepeatAtTheEdges) {
    // 40 x 40 pixels: one whole block, and one that reaches outside in both directions.
    std::vector<uint8_t> plane(40 * 40);
    // The expected numbers fit one sample in every eight pixels each way. In the whole block x and
    // y are then 0, 8, 16 and 24, with a mean of 12 each, so the mean level is 24. Averaging all
    // 1024 pixels would give 31.
    for (int y = 0; y < 40; ++y)
        for (int x = 0; x < 40; ++x)
            plane[static_cast<size_t>(y * 40 + x)] = static_cast<uint8_t>(x < 32 ? x + y : 250);
    uint32_t histogram[256];
    uint16_t grid[4];
    KME_CalExposureValueYPlaneAndAverage(nullptr, histogram, KME_Degamma_Table, plane.data(), 40, 40, 40,
                                         grid, 2, 2);
    // Only the first of the four blocks lies wholly inside, so the other three have to repeat its
    // 24. No 250 may leak into a mean, yet column 32 is sampled in rows 0, 8, 16, 24 and 32, which
    // makes the five counts.
    for (uint16_t v : grid) EXPECT_EQ(v, 24);
    EXPECT_EQ(histogram[250], 5u) << "but its samples count";

    // Luma takes the even bytes. The odd ones hold 77, a level that the luma never has, so chroma
    // taken for luma would show in the histogram. The pitch counts bytes, hence 80 for 40 pixels.
    std::vector<uint8_t> packed(2 * plane.size(), 77);
    for (size_t i = 0; i < plane.size(); ++i) packed[2 * i] = plane[i];
    uint32_t packedHistogram[256];
    uint16_t packedGrid[4] = {};
    KME_CalExposureValueYUYVAndAverage(nullptr, packedHistogram, KME_Degamma_Table, packed.data(), 40, 40, 80,
                                       packedGrid, 2, 2);
    EXPECT_TRUE(std::ranges::equal(packedGrid, grid));
    EXPECT_TRUE(std::ranges::equal(packedHistogram, histogram));
}

TEST(Statistics, ExposureValuesAreInverseToLight) {
    const auto valueOf = [](uint8_t level) {
        std::vector<uint8_t> yuyv(64 * 32 * 2, level);
        uint32_t histogram[256];
        return KME_CalExposureValueYUYV(nullptr, histogram, KME_Degamma_Table, yuyv.data(), 64, 32, 128);
    };
    // 884 is also the light that the mixed frames test below expects for level 128, so the value
    // is about 0.996. Black has to give exactly 1, not the larger value that an inverse rule alone
    // would suggest.
    EXPECT_NEAR(valueOf(128), 880.64 / 884, 1e-9);
    EXPECT_EQ(valueOf(0), 1);
}

TEST(Statistics, FindsHighlightsAndShadows) {
    // The counts add up to 4096, the 64 x 64 pixels of the image. The image itself has no planes,
    // because both calls work from the histogram.
    std::array<uint32_t, 256> histogram{};
    histogram[3] = 1;
    histogram[20] = 2000;
    histogram[200] = 2094;
    histogram[255] = 1;
    const __tag_PXFR_OFFSCREEN image{TOV_GRAY8, 64, 64, {}, {}};
    int32_t highlight, shadow;
    KME_CalHighlightShadow(&image, histogram.data(), &highlight, &shadow);
    EXPECT_EQ(shadow, 20) << "a single pixel doesn't count";
    EXPECT_EQ(highlight, 200);
    KME_CalHighlightShadowPercent(&image, histogram.data(), &highlight, &shadow);
    // Shares of the pixels in whole percent, rounded down: 2000 of 4096 is 48.8, and 2094 of 4096
    // is 51.1. The lone pixels at 3 and 255 change neither.
    EXPECT_EQ(shadow, 48);
    EXPECT_EQ(highlight, 51);
}

/// The same picture gives the same chroma in every layout.
TEST(Statistics, ReadsChromaOfAllLayouts) {
    // The chroma buffers have 64 rows, enough for the 4:2:2 layouts; the 4:2:0 frames need only
    // the first 32. The packed bytes repeat as 100, 90, 100, 170.
    std::vector<uint8_t> luma(64 * 64, 100), pairs(64 * 64), u(32 * 64, 90), v(32 * 64, 170),
        packed(64 * 64 * 2);
    for (size_t i = 0; i < pairs.size(); ++i) pairs[i] = i % 2 ? 170 : 90;
    for (size_t i = 0; i < packed.size(); ++i) packed[i] = i % 2 == 0 ? 100 : i % 4 == 1 ? 90 : 170;
    const __tag_PXFR_OFFSCREEN frames[] = {
        {TOV_NV12, 64, 64, {luma.data(), pairs.data()}, {64, 64}},
        {TOV_LPI422H, 64, 64, {luma.data(), pairs.data()}, {64, 64}},
        {TOV_I420, 64, 64, {luma.data(), u.data(), v.data()}, {64, 32, 32}},
        {TOV_I422H, 64, 64, {luma.data(), u.data(), v.data()}, {64, 32, 32}},
        {TOV_YUYV, 64, 64, {packed.data()}, {128}}};
    for (int k = 0; k < 5; ++k) {
        uint16_t a[4], b[4], c[4], d[4];
        // Both functions fill 2 x 2 blocks of 32 pixels, hence four values each. This one picks
        // frame k from the array, while the other gets planes, pitches, format and grid size one
        // by one.
        KME_CalUVAverage(nullptr, frames, k, a, b);
        const __tag_PXFR_OFFSCREEN& f = frames[k];
        KME_CalNormalUVAverage(nullptr, &f.planes[0], &f.planes[1], &f.planes[2], 64, 64, f.pitches[0],
                               f.pitches[1], f.pitches[2], f.format, c, d, 2, 2, 0);
        for (int i = 0; i < 4; ++i) {
            EXPECT_EQ(a[i], 90) << k;
            EXPECT_EQ(b[i], 170) << k;
            EXPECT_EQ(c[i], 90) << k;
            EXPECT_EQ(d[i], 170) << k;
        }
    }
}

TEST(Statistics, ReadsNoChromaOfAnOddLastRow) {
    std::vector<uint8_t> pairs(9 * 16, 90);
    // A height of 17 gives 8 chroma rows, as the half is rounded down. The ninth row is allocated
    // and holds 250, so reading it would lift the means above 90. The frame makes a single block,
    // which is why plain variables can take the results.
    std::fill_n(pairs.begin() + 8 * 16, 16, uint8_t{250});  // behind the plane
    const __tag_PXFR_OFFSCREEN small = {TOV_NV12, 16, 17, {pairs.data(), pairs.data()}, {16, 16}};
    uint16_t a, b;
    KME_CalUVAverage(nullptr, &small, 0, &a, &b);
    EXPECT_EQ(a, 90);
    EXPECT_EQ(b, 90);
}

TEST(Exposure, KnowsTheRolesOfFrames) {
    const test::Context c = test::makeContext();
    const struct {
        std::array<double, 3> values;
        // The largest value marks the darkest frame: {1, 3, 2} makes frame 1 the darkest, 0 the
        // brightest and 2 the reference. The last two cases pin down ties, where the three roles
        // still go to three different frames.
        int darkest, brightest, reference;
    } cases[] = {{{1, 2, 3}, 2, 0, 1}, {{1, 3, 2}, 1, 0, 2}, {{2, 3, 1}, 1, 2, 0}, {{2, 1, 3}, 2, 1, 0},
                 {{3, 2, 1}, 0, 2, 1}, {{3, 1, 2}, 0, 1, 2}, {{1, 1, 1}, 0, 1, 2}, {{1, 3, 1}, 1, 2, 0}};
    for (const auto& e : cases) {
        KME_CalEvIndexByExposure(c.get(), e.values.data(), 3);
        EXPECT_EQ(c->exposures.evLargestIndex, e.darkest);
        EXPECT_EQ(c->exposures.evSmallestIndex, e.brightest);
        EXPECT_EQ(c->exposures.evMiddleIndex, e.reference);
    }
    // On the tie {1, 3, 1} this function picks frame 2 for the middle, where
    // KME_CalEvIndexByExposure picked frame 0. The two can't be swapped when values are equal.
    KME_CalSelectImageByExposure(c.get(), cases[7].values.data(), 3);
    EXPECT_EQ(c->exposures.evMiddleIndex, 2);
    const double equal[] = {1, 1};
    KME_CalEvIndexByExposure(c.get(), equal, 2);
    EXPECT_EQ(c->exposures.evLargestIndex, 1);
    EXPECT_EQ(c->exposures.evMiddleIndex, 0);
}

TEST(Exposure, CountsInStops) {
    for (int i = 0; i < 256; ++i) ASSERT_NEAR(KME_EV_KERNEL[i], std::log2(1 + i / 255.0), 6e-7) << i;
    // Stops are log2 of the gain, held within -4 and 4: 100 would be 6.64 and 0.001 about -9.97. A
    // gain of 3 is 2 * 1.5, one stop plus log2(1.5) = 0.585.
    const std::pair<double, double> cases[] = {{1, 0},     {2, 1},      {16, 4},   {100, 4},
                                               {0.25, -2}, {0.001, -4}, {3, 1.585}};
    for (const auto& [gain, stops] : cases) EXPECT_NEAR(KME_ConvertExposureValue(gain), stops, 0.003) << gain;
}

TEST(Exposure, PlansTheShots) {
    std::vector<uint8_t> pixels(64 * 64);
    const __tag_PXFR_OFFSCREEN image{TOV_GRAY8, 64, 64, {pixels.data()}, {64}};
    KmeEvShotInfo info;
    int32_t count;
    std::fill(pixels.begin(), pixels.end(), uint8_t{128});
    ASSERT_EQ(KME_GetImageEVShotInfo(nullptr, &image, &info, &count), TOV_OK);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(info.darken, 1);
    std::fill(pixels.begin(), pixels.end(), uint8_t{0});
    ASSERT_EQ(KME_GetImageEVShotInfo(nullptr, &image, &info, &count), TOV_OK);
    EXPECT_EQ(count, 3);
    EXPECT_EQ(info.darken, 2);
    EXPECT_EQ(info.brighten, 6);
    EXPECT_EQ(KME_GetImageEVShotInfoWithRange(nullptr, &image, 1, 1, 1, &info, &count), TOV_INVALID);
    // The picture is still black and asked for 6 above, so the upper limit of 5 is what cuts it.
    ASSERT_EQ(KME_GetImageEVShotInfoWithRange(nullptr, &image, -3, 5, 6, &info, &count), TOV_OK);
    EXPECT_EQ(info.brighten, 5);
}

TEST(Exposure, SmoothsItsMapButKeepsLevels) {
    std::vector<uint8_t> even(8 * 5, 77), out(8 * 5);
    KME_SmoothSelect(nullptr, even.data(), out.data(), 8, 5, 0);
    EXPECT_EQ(out, even);
    uint8_t shadows[] = {150, 170, 170, 170, 240, 170, 170, 170, 170}, shrunk[9];
    KME_ShrinkShadowRegion(shadows, shrunk, 3, 3, 3, 1, 224, 0);
    EXPECT_EQ(shrunk[4], 240) << "near the middle levels it may stand";
    // The peak of 240 stays while its surroundings go from 170 to 190, and now it has to give way
    // to them.
    for (uint8_t& v : shadows) v = v == 240 ? 240 : 190;
    KME_ShrinkShadowRegion(shadows, shrunk, 3, 3, 3, 1, 224, 0);
    EXPECT_EQ(shrunk[4], 190);
    const double values[] = {-2, -1, 0, 1, 4};
    uint8_t levels[5];
    double ladder[255];
    // Two straight pieces meet at value 0, level 127. Below it 127 levels cover 2 units, so -1
    // gives about 63; above it they cover 4, so 1 gives 127 + 127 / 4, about 159. The ladder is
    // the way back from level to value.
    KME_SelectExposure(values, levels, 5, 255, ladder, -2, 0, 4);
    const uint8_t wanted[] = {0, 63, 127, 159, 254};
    for (int i = 0; i < 5; ++i) EXPECT_NEAR(levels[i], wanted[i], 1);
    EXPECT_EQ(ladder[0], -2);
    EXPECT_EQ(ladder[127], 0);
    EXPECT_EQ(ladder[254], 4);
}

/// Grey frames, each with its own table: every block needs the same exposure.
TEST(Exposure, JudgesBlocksOfMixedFrames) {
    const test::Context c = test::makeContext();
    std::vector<uint8_t> grey(96 * 64, 128);
    const uint8_t* const planes[] = {grey.data(), grey.data(), grey.data()};
    c->blocks.blockCols = 3;
    c->blocks.blockRows = 2;
    // Tables that map each level to itself leave the frames alike, so all 18 results, three for
    // each of the 6 blocks, come out as the light of level 128.
    for (auto& table : c->exposures.frameTables)
        for (size_t i = 0; i < table.size(); ++i) table[i] = static_cast<uint16_t>(i);
    c->matching.mergeShift = 0;
    std::vector<int32_t> out(18);
    std::vector<uint32_t> histogram(4096);
    const uint16_t* const tables[] = {c->exposures.frameTables[0].data(), c->exposures.frameTables[1].data(),
                                      c->exposures.frameTables[2].data()};
    ASSERT_EQ(KME_PreCalGrayValueYUV420P(nullptr, c.get(), planes, 0, 96, 64, 96, out.data(), 32, 32, 3, 2,
                                         tables, 0, KME_Degamma_Table, 0, c->weightRecipTable,
                                         histogram.data(), 0, 0, nullptr, nullptr),
              TOV_OK);
    for (int32_t v : out) EXPECT_NEAR(v, 884, 1);
    EXPECT_EQ(
        KME_PreCalExposure(nullptr, c.get(), planes, 3, 64, 0, 96, 0, 0, 80, 0, TOV_NV21, nullptr, nullptr),
        TOV_OK);
    // A callback result other than TOV_OK ends the work and becomes the return value.
    const auto stop = [](int32_t, int32_t, void*) { return 6; };
    EXPECT_EQ(
        KME_PreCalExposure(nullptr, c.get(), planes, 3, 64, 0, 96, 0, 0, 80, 0, TOV_NV21, stop, nullptr), 6);

    // Of two frames the brighter one is the reference as well, and nobody looks for a third.
    c->exposures.evLargestIndex = 1;
    const uint8_t* const pair[] = {grey.data(), grey.data(), nullptr};
    for (const auto& [count, status] : {std::pair{2, TOV_OK}, {1, TOV_INVALID}})
        for (uint32_t format : {TOV_NV21, TOV_UYVY})
            EXPECT_EQ(KME_PreCalExposure(nullptr, c.get(), pair, count, 32, 0, 48, 0, 0, 80, 0, format,
                                         nullptr, nullptr),
                      status)
                << count;
}

/// Half of it in the dark: sums of both halves, whatever the layout.
TEST(Exposure, TellsDarkFromBrightWithinABlock) {
    std::vector<uint8_t> planar(16 * 8), packed(2 * 16 * 8, 99);
    for (size_t i = 0; i < planar.size(); ++i) packed[2 * i] = planar[i] = i % 16 < 8 ? 10 : 30;
    std::vector<uint16_t> tables(768);
    for (size_t i = 0; i < 256; ++i) {
        tables[i] = static_cast<uint16_t>(100 * i);
        tables[256 + i] = static_cast<uint16_t>(120 * i);
        tables[512 + i] = static_cast<uint16_t>(60 * i);
    }
    const test::Context c = test::makeContext();
    // The three tables give 100, 120 and 60 times the level, so the weighted mean is (100 + 2 *
    // 120 + 60) / 4 = 100 times. Levels 10 and 30 thus land in bins 1000 and 3000.
    const int32_t weights[] = {1, 2, 1};  // 100 times the level
    const auto run = [&](auto block, const std::vector<uint8_t>& frame, int pitch) {
        const uint8_t* const planes[] = {frame.data(), frame.data(), frame.data()};
        std::vector<uint32_t> histogram(4096);
        // Left unset on purpose of the comparison: the block function has to assign all six sums,
        // not add to them.
        std::array<int32_t, 6> s;
        block(KME_Degamma_Table, planes, 0, 16, 8, pitch, 0, 0, tables.data(), 0, 0, c->weightRecipTable,
              histogram.data(), &s[0], &s[1], &s[2], &s[3], &s[4], &s[5], weights);
        EXPECT_EQ(histogram[1000], 4u);
        EXPECT_EQ(histogram[3000], 4u);
        return s;
    };
    const int light = 4 * (KME_Degamma_Table[10] + KME_Degamma_Table[30]);
    // Each half has 64 pixels, of which one in sixteen is sampled, so 4 samples. In order: sum and
    // count of the dark half, sum and count of the bright half, then two sums of degamma light
    // over both halves, equal because the planes hold the same picture.
    const std::array<int32_t, 6> wanted = {4 * 1000, 4, 4 * 3000, 4, light, light};
    EXPECT_EQ(run(KME_PreCalGrayValueYUV420PBlock, planar, 16), wanted);
    EXPECT_EQ(run(KME_PreCalGrayValueYUYVBlock, packed, 32), wanted);
}

}  // namespace
}  // namespace tov
