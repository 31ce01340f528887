// Curves, weights and sharpeners of the toolkit.
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <cstdlib>
#include <vector>

#include "tovalin/toolkit/hdr_tools.h"

namespace {

TEST(Gamma, EncodesAndDecodesBack) {
    std::vector<uint16_t> encode(4096), decode(4096);
    GammaEncode(encode.data(), 12, 2.2f);
    DegammaEncode(decode.data(), 12, 2.2f);
    EXPECT_EQ(encode[0], 0);
    EXPECT_EQ(encode[4095], 4095);
    for (size_t i = 1; i < 4096; ++i) {
        ASSERT_GE(encode[i], encode[i - 1]);
        if (i > 100) {
            ASSERT_NEAR(encode[i], 4095 * std::pow(static_cast<double>(i) / 4095, 1 / 2.2), 1) << i;
        }
        // Near white the decoding curve climbs 2.2 levels for each encoded one, so half a level of
        // rounding comes back as about 1.1.
        if (i > 400) {
            ASSERT_NEAR(decode[encode[i]], i, 2);
        }
    }
    // A table for 31 bits would need 2^31 entries. The call has to leave the buffer alone, which
    // here has room for one value.
    uint16_t untouched = 5;
    GammaEncode(&untouched, 31, 2.2f);
    EXPECT_EQ(untouched, 5);
}

TEST(Gamma, MatchesTheLowerQuartiles) {
    std::array<uint32_t, 256> dark{}, bright{};
    dark[40] = bright[80] = 100;
    // Has a size but no planes. Its 10 x 10 pixels match the 100 in each histogram, so every
    // quartile of a frame is its one level.
    const __tag_PXFR_OFFSCREEN image{TOV_GRAY8, 10, 10, {}, {}};
    std::array<uint16_t, 256> table;
    // Mode 0 takes 40 to 80 by a gamma of ln(80 / 255) / ln(40 / 255) = 0.63, mode 1 goes half the
    // way to 60, and mode 256 changes nothing. A gamma of 0.5 would give 255 * sqrt(40 / 255) =
    // 101.
    const auto at40 = [&](const auto& ref, const auto& hist, int mode, float strength = 1) {
        KME_CalGammaTable(table.data(), ref.data(), hist.data(), &image, mode, strength);
        return table[40];
    };
    EXPECT_NEAR(at40(bright, dark, 0), 80, 1);
    EXPECT_EQ(at40(dark, dark, 0), 40);
    EXPECT_EQ(at40(bright, dark, 256), 40);
    EXPECT_EQ(at40(bright, dark, 1), 60);
    EXPECT_GT(at40(bright, dark, 0, 0.5f), 95) << "exaggerated, up to a gamma of 2";
    KME_CalGammaTable(table.data(), dark.data(), bright.data(), &image, 0, 1);
    EXPECT_NEAR(table[80], 40, 1);
}

TEST(GhostWeights, LetsOneExposureDominate) {
    const struct {
        std::array<int, 3> weights, votes, wanted;
    } cases[] = {{{10, 20, 30}, {0, 0, 0}, {10, 20, 30}},
                 {{100, 20, 30}, {20, 10, 7}, {140, 5, 3}},
                 {{200, 20, 30}, {40, 40, 40}, {255, 20, 20}},
                 {{9, 9, 9}, {4, 8, 200}, {2, 4, 255}}};
    for (const auto& c : cases) {
        uint8_t w[3], m[3];
        for (size_t i = 0; i < 3; ++i) {
            w[i] = static_cast<uint8_t>(c.weights[i]);
            m[i] = static_cast<uint8_t>(c.votes[i]);
        }
        // The votes go in as first, third, second exposure, unlike the weights. The highest vote
        // wins, the first one on a tie: its weight grows by twice the vote up to 255, as in 100 +
        // 2 * 20 = 140. The others end at half their votes, 10 / 2 = 5 and 7 / 2 = 3. Without
        // votes the weights stay.
        KME_GhostPreMask8(nullptr, w, w + 1, w + 2, 1, 1, 1, m, m + 2, m + 1, 1);
        for (size_t i = 0; i < 3; ++i) EXPECT_EQ(w[i], c.wanted[i]) << i;
    }
}

TEST(GhostWeights, SpreadsGridsAndPrefersFaces) {
    // Two cells side by side: votes for the second exposure on the left, for the third on the right.
    const uint8_t none[2] = {0, 0}, left[2] = {100, 0}, right[2] = {0, 100};
    uint8_t w[3][8] = {};
    KME_GhostPreMask(nullptr, w[0], w[1], w[2], 8, 1, 8, none, right, left, 2, 1, 2);
    EXPECT_EQ(w[1][0], 200);
    EXPECT_EQ(w[2][0], 0);
    EXPECT_EQ(w[2][7], 200);
    EXPECT_EQ(w[1][7], 0);

    uint8_t faces[8] = {0, 16, 40};
    const __tag_PXFR_OFFSCREEN face{TOV_GRAY8, 8, 1, {faces}, {}};
    // The weights still hold what the call above left; they aren't cleared in between.
    KME_GhostPreMaskFace(nullptr, w[0], w[1], w[2], 8, 1, 8, none, right, left, &face, 2, 1, 2);
    EXPECT_EQ(w[0][1], 64);
    EXPECT_EQ(w[2][1], 64);
    EXPECT_EQ(w[0][2], 0);
    EXPECT_EQ(w[2][2], 128);

    uint8_t out[3][8];
    // Here the second exposure's grid comes before the third's, the other way round than above.
    // Pixel 2 stands at 2 * 2 / 8 = 0.5 between the cells, so 100 becomes 50; pixel 5 is past the
    // last cell's position and keeps 100.
    KME_FinalFusionMask(nullptr, out[0], out[1], out[2], 8, 1, 8, none, left, right, 2, 1, 2);
    EXPECT_EQ(out[1][0], 100);
    EXPECT_EQ(out[1][2], 50);
    EXPECT_EQ(out[2][5], 100);
}

TEST(DirectFusion, GivesTenBitsInTwoPlanes) {
    // Ten bits are four times the eight: half of 50 * 4 and half of 201 * 4 make 502. Without
    // weights the third sample is taken, 255 * 4 = 1020.
    const uint8_t dark = 50, bright = 201, white = 255, half = 128, none = 0;
    uint8_t high = 9, low = 9;
    KME_DirectFusionBayer(nullptr, &dark, &bright, &white, &high, &low, 1, 1, 1, &half, &half, &none, 1);
    EXPECT_EQ(high << 8 | low, 502);
    KME_DirectFusionBayer(nullptr, &dark, &bright, &white, &high, &low, 1, 1, 1, &none, &none, &none, 1);
    EXPECT_EQ(high << 8 | low, 1020);
}

TEST(Sharpen, RaisesDetailsButNotEdges) {
    constexpr int kSide = 21, kMiddle = 10 * kSide + 10;
    const auto sharpened = [](int value) {
        std::vector<uint8_t> plane(kSide * kSide, 100);
        plane[kMiddle] = static_cast<uint8_t>(value);
        EXPECT_EQ(SharpnessImage8(nullptr, plane.data(), kSide, kSide, kSide, 4, 10), TOV_OK);
        EXPECT_EQ(plane[0], 100);
        return plane[kMiddle] - value;
    };
    EXPECT_EQ(sharpened(110), 3);
    EXPECT_EQ(sharpened(102), 0);
    EXPECT_EQ(sharpened(255), 0);

    std::vector<int16_t> wide(kSide * kSide, 1000), guide(kSide * kSide, 512);
    wide[kMiddle] = 1100;
    EXPECT_EQ(SharpnessImage16(nullptr, wide.data(), kSide, kSide, kSide, 4, 10), TOV_OK);
    EXPECT_NEAR(wide[kMiddle], 1138, 1);

    std::vector<uint8_t> plane(kSide * kSide, 100);
    // Where the guide is 0 the pixel is smoothed instead. It is 81 above the rest, and a radius of
    // 4 gives 9 x 9 = 81 pixels, so the mean is 100 + 81 / 81 = 101.
    plane[kMiddle] = 181;
    guide[kMiddle] = 0;
    EXPECT_EQ(SharpnessImage8WithGuideMask(nullptr, plane.data(), guide.data(), kSide, kSide, kSide, 4),
              TOV_OK);
    EXPECT_EQ(plane[kMiddle], 101) << "the mean around it";
}

TEST(MovedChroma, TakesTheSampleBefore) {
    // 8 x 4 pixels, each sample its row and column; the last row is never read.
    const uint8_t plane[] = {0, 1, 2, 3, 10, 11, 12, 13, 20, 21, 22, 23, 99, 99, 99, 99};
    constexpr int kPixel = 256;
    const struct {
        int dx, dy, stepX, y;
        std::array<uint8_t, 4> wanted;
    } cases[] = {{0, 0, 0, 1, {10, 11, 12, 13}},
                 {2 * kPixel, 0, 0, 1, {10, 10, 11, 12}},
                 {16, 16, 0, 1, {0, 0, 1, 2}},
                 {-2 * kPixel, -kPixel, 0, 1, {21, 22, 23, 23}},
                 {0, -9 * kPixel, kPixel, 1, {20, 20, 20, 20}}};
    // A chroma sample is two pixels wide, so 2 * kPixel moves by one sample and repeats the edge.
    // Even a shift of 16 / 256 takes the sample before and the row above, unblended. In the last
    // case stepX cancels the walk along the row, so column 0 is read each time.
    for (const auto& c : cases) {
        std::array<uint8_t, 4> out{};
        KMF_BlendingImage422_P_UV_Line_256_x(8, 4, c.dx, c.dy, c.stepX, 0, 0, c.y, 8, 4, plane, out.data(),
                                             4);
        EXPECT_EQ(out, c.wanted) << c.dx << ", " << c.dy;
    }
}

TEST(AdjustUV, ScalesColourWithBrightness) {
    const struct {
        int from, to, u, wanted;
    } cases[] = {{100, 100, 160, 160}, {0, 200, 160, 160},  {50, 100, 128, 128},
                 {100, 250, 148, 178}, {100, 30, 168, 153}, {50, 250, 148, 170}};
    // The distance from 128 follows the luma: 20 * 250 / 100 = 50 gives 178. Darkening takes off
    // less than the ratio, 40 becomes 25 and not 12; a fivefold rise is limited, 20 becomes 42 and
    // not 100. A luma of 0 gives no ratio and leaves the colour.
    for (const auto& c : cases) {
        uint8_t u = static_cast<uint8_t>(c.u), v = 128;
        const uint8_t from = static_cast<uint8_t>(c.from), to = static_cast<uint8_t>(c.to);
        KME_AdjustUV(&u, &v, &from, &to, 1, 1, 1);
        EXPECT_NEAR(u, c.wanted, 1) << c.from << " to " << c.to;
        EXPECT_EQ(v, 128);
    }
}

TEST(FillLight, ActsOnSmallGainsInFullAndLimitsLargeOnes) {
    std::vector<uint16_t> t(65536), same(65536);
    KME_GenerateFillLighrGainLUT(t.data(), 20, 1024);
    KME_GenerateFillLighrGainLUTForBayer(same.data(), 20, 1024);
    EXPECT_EQ(same, t);
    const std::pair<int, int> cases[] = {{0, 1024},     {1, 1025},  {512, 1347},  {1024, 1579}, {2048, 1724},
                                         {32767, 1743}, {-1, 1023}, {-1024, 664}, {-32767, 602}};
    // The cast puts negative gains in the upper half of the table, -1 at 65535. An entry of 1024
    // is a factor of 1, and the two limits are nearly reciprocal: 1743 / 1024 = 1.70, 602 / 1024 =
    // 0.59.
    for (const auto& [gain, wanted] : cases) EXPECT_EQ(t[static_cast<uint16_t>(gain)], wanted) << gain;
}

}  // namespace
