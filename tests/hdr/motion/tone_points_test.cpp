/*
 * Checks the way from a histogram to a tone curve on inputs small enough to work out by hand:
 * points are read from the histogram, matched to output levels, and joined into a table of 4096
 * entries.
 */
#include "hdr/motion/tone_points.h"

#include <gtest/gtest.h>

#include <vector>

#include "support/hdr/many_frames.h"
#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

TEST(TonePoints, LieWhereSixteenthsHaveBeenMet) {
    std::array<uint32_t, 256> flat, one{};
    flat.fill(10);
    one[100] = 500;
    TonePoints p{};
    KME_GetPointsFromHistogram(p.data(), 16, flat.data(), 2560);
    // A sixteenth of 2560 is 160, or 16 bins of 10, so the first is met at bin 15.
    for (uint32_t k = 1; k <= 16; ++k) EXPECT_EQ(p[k], 16 * k - 1);
    KME_GetPointsFromHistogram(p.data(), 16, one.data(), 500);
    for (uint32_t k = 1; k <= 16; ++k) EXPECT_EQ(p[k], 100u);
    p.fill(7);
    // The steps are 250, 500, 750 and 1000, but bin 100 holds 500: two are met, the third entry
    // stays as it was, and the last becomes 255.
    KME_GetPointsFromHistogram(p.data(), 4, one.data(), 1000);  // only half of them are there
    EXPECT_EQ(p, (TonePoints{7, 100, 100, 7, 255, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7}));
}

TEST(TonePoints, AreMatchedToAGentleCurve) {
    const uint32_t in[] = {0, 1000, 4000}, equal[] = {9, 9, 9};
    uint32_t out[3];
    EXPECT_EQ(KME_MatchPoints(out, in, 3, 0), out);
    EXPECT_EQ(out[0], 0u);
    EXPECT_EQ(out[1], 1003u);
    EXPECT_EQ(out[2], 4047u);
    KME_MatchPoints(out, equal, 3, 1);
    EXPECT_EQ(out[0], 0u) << "half of the second, which begins at the first";
    EXPECT_EQ(out[2], 2052u);
}

TEST(TonePoints, GiveACurveWithoutGaps) {
    TonePoints xs, ys;
    for (uint32_t i = 0; i < kTonePoints; ++i) {
        xs[i] = 100 + 200 * i;
        ys[i] = 50 + 100 * i;
    }
    std::vector<uint16_t> curve(4096, 9);
    KME_GenerateAndSetCurve(curve.data(), xs.data(), ys.data(), kTonePoints, 2);
    EXPECT_EQ(curve[99], 0);
    EXPECT_EQ(curve[100], 4 * 50);
    EXPECT_EQ(curve[1100], 4 * 550);
    // The last point is at 3300, and 50 + 3199 / 2 rounds down to 1649. Later entries repeat it.
    EXPECT_EQ(curve[3299], 4 * 1649);
    EXPECT_EQ(curve[4095], 4 * 1649);
    xs.fill(0);
    KME_GenerateAndSetCurve(curve.data(), xs.data(), ys.data(), kTonePoints, 0);
    EXPECT_EQ(curve[4095], 0) << "no point to repeat";
}

TEST(TonePoints, CountHalvings) {
    // 4000 needs two halvings to come down to 1000.
    EXPECT_EQ(KME_ShiftSize(3000, 4000, 1000), 2);
    EXPECT_EQ(KME_ShiftSize(500, 200, 1000), 0);
}

}  // namespace
}  // namespace tov
