/*
 * Recomputes the tables between pixel values and 12-bit linear light from the sRGB curve, checks
 * that 8-bit values survive the way there and back, and pins single entries of the smaller tables.
 */
#include "hdr/frames/light_tables.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

TEST(HdrLight, FollowsTheCurveOfPixelValues) {
    const auto decode = [](double x) {
        return x <= 0.04045 ? x / 12.92 : std::pow((x + 0.055) / 1.055, 2.4);
    };
    for (int i = 0; i < 256; ++i) ASSERT_EQ(KME_Degamma_Table[i], std::lround(4095 * decode(i / 255.0)));
    for (int i = 0; i < 1024; ++i) ASSERT_EQ(KME_Degamma_Table10[i], std::lround(4095 * decode(i / 1023.0)));
    for (int i = 0; i < 4096; ++i) ASSERT_EQ(KME_Degamma_Table12[i], std::lround(4095 * decode(i / 4095.0)));
    // Below 20, steps of linear light are wider than those of pixel values.
    for (int i = 20; i < 256; ++i) ASSERT_EQ(KME_Gamma_Table8[KME_Degamma_Table[i]], i);
    // Level 254 decodes to about 4058.6 and 255 to 4095, so the change lies halfway, near 4076.8.
    EXPECT_EQ(KME_Gamma_Table8[4076], 254);
    EXPECT_EQ(KME_Gamma_Table8[4077], 255);
}

TEST(HdrLight, HasTheSmallTablesToo) {
    EXPECT_EQ(KME_1Y_16[14], -65536);
    EXPECT_EQ(KME_1Y_16[15], 0);
    EXPECT_EQ(KME_1Y_16[254], 274);
    EXPECT_EQ(KME_Ratio_Table[128], 256);
    EXPECT_EQ(KME_Ratio_Table[192], 94);
    EXPECT_EQ(KME_Ratio_Table[255], 35);
    // 0xB5 is 10110101 in binary, with five bits set.
    EXPECT_EQ(KME_Bit_Table[0xB5], 5);
}

}  // namespace
