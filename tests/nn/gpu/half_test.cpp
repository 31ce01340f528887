/*
 * Checks the conversion between 16-bit and 32-bit floats, over every half there is and then at the
 * limits of rounding.
 */
#include "nn/gpu/half.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

namespace tov::nn::gpu {
namespace {

TEST(Half, SurvivesTheWayToFloatAndBack) {
    // The counter is wider than a half, as a 16-bit one would wrap and never end the loop.
    for (uint32_t i = 0; i <= 0xffff; ++i) {
        const auto half = static_cast<uint16_t>(i);
        const float x = halfToFloat(half);
        // NaNs lose sign and payload and all become 0x7fff.
        ASSERT_EQ(floatToHalf(x), std::isnan(x) ? 0x7fff : half) << i;
    }
}

TEST(Half, TakesTheNearestOne) {
    struct Case {
        float x;
        uint16_t half;
    };
    // 65520 is halfway between 65504, the largest half, and 65536, so it becomes infinity. 0x1p-25
    // is halfway between 0 and the smallest half and goes to the even 0.
    for (const Case& c : {Case{1, 0x3c00}, Case{65504, 0x7bff}, Case{65519.99f, 0x7bff}, Case{65520, 0x7c00},
                          Case{-std::numeric_limits<float>::infinity(), 0xfc00}, Case{0x1p-24f, 0x0001},
                          Case{0x1p-25f, 0}, Case{0x1.000002p-25f, 0x0001}, Case{-0x1p-26f, 0x8000},
                          // Halfway: to the even neighbour.
                          Case{1 + 0x1p-11f, 0x3c00}, Case{1 + 0x1.8p-10f, 0x3c02},
                          Case{std::numeric_limits<float>::quiet_NaN(), 0x7fff}}) {
        EXPECT_EQ(floatToHalf(c.x), c.half) << c.x;
    }
}

}  // namespace
}  // namespace tov::nn::gpu
