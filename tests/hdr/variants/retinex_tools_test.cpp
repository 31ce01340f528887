/*
 * Runs the building blocks of a Retinex gain map on small synthetic pictures and compares them
 * with numbers that can be worked out by hand. The sources are ramps, stripes, flat areas or a few
 * literal values held in int16_t vectors, which go to the functions as raw pointers with explicit
 * sizes. The tests share no state, so their order doesn't matter.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "tovalin/toolkit/hdr_tools.h"

namespace {

using Values = std::vector<int16_t>;

TEST(RetinexTools, HalveAndDoubleWithoutChangingTheMean) {
    Values src(31 * 17), half(15 * 8), back(src.size());
    for (size_t i = 0; i < src.size(); ++i)
        src[i] = static_cast<int16_t>(1000 + 10 * (i % 31) + 20 * (i / 31));
    double mean = 0;
    KME_Downscale2x2(src.data(), 31, 17, half.data(), 15, 8, &mean);
    EXPECT_NEAR(mean, KME_ImageMeanNoMax(src.data(), 31, 17), 2) << "with what the odd edges add";
    KME_SmoothDoubleBlend(half.data(), 15, 8, src.data(), back.data(), 31, 17, nullptr, 1, 0);
    // The borders stay out of the comparison. One pixel off in both directions would already make
    // 10 + 20 = 30 on this ramp, more than the 25 allowed.
    for (int y = 4; y < 12; ++y)
        for (int x = 4; x < 26; ++x)
            ASSERT_NEAR(back[static_cast<size_t>(y * 31 + x)], src[static_cast<size_t>(y * 31 + x)], 25);
    int32_t low, high;
    EXPECT_EQ(KME_ImageMean(src.data(), 31, 17, &low, &high), 1310);
    EXPECT_EQ(low, 1000);
    EXPECT_EQ(high, 1620);
    const Values before = half;
    // 31 / 2 is 15, so 16 columns must be refused before anything is written; half has no room for
    // them either.
    KME_Downscale2x2(src.data(), 31, 17, half.data(), 16, 8, nullptr);
    EXPECT_EQ(half, before) << "larger than half";
}

TEST(RetinexTools, FilterLeavesOnlyLargeForms) {
    Values src(200 * 150), dst(src.size());
    for (size_t i = 0; i < src.size(); ++i) src[i] = static_cast<int16_t>(2000 + (i % 2 ? 300 : -300));
    int32_t stats[3];
    KME_PyramidFilter(nullptr, stats, src.data(), 200, 150, dst.data(), 200, 150, nullptr, 0);
    for (int16_t v : dst) ASSERT_NEAR(v, 2000, 40);
    EXPECT_NEAR(stats[0], 2000, 2);
    EXPECT_LE(stats[1], stats[0]);
    KME_PyramidFilter(nullptr, stats, src.data(), 1, 150, dst.data(), 1, 150, nullptr, 0);
    EXPECT_EQ(stats[0], 0);
}

TEST(RetinexTools, MapThroughTables) {
    std::vector<int32_t> table(1000);
    for (size_t i = 0; i < table.size(); ++i) table[i] = static_cast<int32_t>(3 * i);
    const Values src = {0, 10, 20, 30};
    Values dst(4);
    EXPECT_EQ(KME_LogTable_mageMean(src.data(), dst.data(), table.data(), 2, 2), 45);
    EXPECT_EQ(dst[3], 90);
    Values signedValues = {-500, 0, 1, 100};
    KME_LogTable_mageMean2(signedValues.data(), table.data(), 4, 1);
    // Negative values count as 0, and the index is 64 higher than the value: table[64] = 192,
    // table[65] = 195, table[164] = 492.
    EXPECT_EQ(signedValues, (Values{192, 192, 195, 492}));
    KME_Adjust_meanLogLum(dst.data(), 45, 2, 2);
    EXPECT_EQ(dst[0], -45);
}

TEST(RetinexTools, ScoreRaisesDetailsAgainstTheirSurroundings) {
    // Equal spreads here and everywhere: the detail comes out as it is, above the negated logarithm.
    const Values log = {500, 700}, smooth = {600, 600}, sigma = {512, 1024};
    std::vector<int32_t> reciprocal(6000);
    for (int i = 1; i < 6000; ++i) reciprocal[static_cast<size_t>(i)] = 524288 / i;
    Values gain(2);
    // The expected values follow (log - smooth) * 512 / sigma - log, with the division taken from
    // the table: 100 * 512 * 512 / 524288 = 50 for the second pixel.
    KME_Generate_Score(log.data(), smooth.data(), gain.data(), sigma.data(), reciprocal.data(), 2, 1, 512);
    EXPECT_EQ(gain[0], -100 - 500);
    EXPECT_EQ(gain[1], 50 - 700);
}

TEST(RetinexTools, HalveTwoLines) {
    const Values upper = {1, 2, 3, 4}, lower = {5, 6, 7, 9};
    Values out(2);
    int32_t sum;
    KME_Downscale2x2_lines(upper.data(), lower.data(), 2, out.data(), &sum);
    EXPECT_EQ(out, (Values{3, 5}));
    EXPECT_EQ(sum, 8);
    KME_Downscale2x2_lines_modified(upper.data(), lower.data(), 2, out.data(), &sum, -10);
    EXPECT_EQ(out, (Values{-7, -5}));
}

TEST(RetinexTools, GainOfAFlatPictureIsOne) {
    for (int16_t level : {int16_t{0}, int16_t{737}, int16_t{16383}}) {
        Values light(64 * 48, level), gain(light.size());
        ASSERT_EQ(KME_GenerateRetinexLogGain(nullptr, nullptr, light.data(), 64, 48, gain.data()), TOV_OK);
        EXPECT_TRUE(std::all_of(gain.begin(), gain.end(), [&](int16_t g) { return g == gain[0]; })) << level;
        // The call leaves the logarithm in light, so this compares with light[0] and not with
        // level.
        EXPECT_EQ(gain[0], -light[0]) << "the logarithm stays behind";
    }
}

}  // namespace
