/*
 * Compares the fast approximations of the skin search with the standard library over wide ranges,
 * then pins down exact values, extreme inputs and the random sequence. The bounds differ by
 * function: roots and exponentials are close, while the angle functions are coarse.
 */
#include "tovalin/toolkit/skin_math.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

namespace {

float radians(float degrees) { return degrees * 3.1415927f / 180; }

TEST(SkinMath, FollowsTheTrueFunctions) {
    for (float x = -80; x < 80; x += 0.37f) EXPECT_NEAR(FEXP(x) / std::exp(x), 1, 3e-6) << x;
    for (float x = 1e-6f; x < 1e9f; x *= 1.7f) EXPECT_NEAR(FLOG(x), std::log(x), 2e-5) << x;
    // Grows by about a third each time, so a few dozen steps cover nine decades.
    for (int64_t n = 2; n < 1000000000; n += n / 3 + 1)
        EXPECT_NEAR(LLOG(n), std::log(static_cast<double>(n)), 3e-4) << n;
    for (float d = -400; d < 800; d += 0.31f) {
        EXPECT_NEAR(FSIN(radians(d)), std::sin(radians(d)), 0.004f) << d;
        // Skips about one degree around the zeros of the cosine, where the approximation strays
        // furthest.
        if (std::fabs(std::remainder(d - 90, 180.0f)) > 1.1f) {
            EXPECT_NEAR(FCOS(radians(d)), std::cos(radians(d)), 0.12f) << d;
        }
    }
    for (float x = -3; x < 3; x += 0.07f) EXPECT_NEAR(FATAN(x), std::atan(x), radians(3)) << x;
    // The root is rounded down: 65535 squared gives 65535, one less gives 65534.
    for (uint32_t x : {0u, 15u, 16u, 65535u * 65535u - 1, 65535u * 65535u, 0xFFFFFFFFu})
        EXPECT_EQ(LSQRT(x), static_cast<uint32_t>(std::sqrt(static_cast<double>(x)))) << x;
}

/// Thresholds of the skin search were tuned on these values, wherever they differ from the true ones.
TEST(SkinMath, KeepsItsGrid) {
    EXPECT_EQ(FSIN(0.5235988f), 511 / 1024.0f);
    EXPECT_EQ(FSIN(3.1415927f), 0);
    EXPECT_NEAR(FACOS(0), radians(89.75f), 1e-6);
    EXPECT_NEAR(FACOS(-0.5f), radians(120), 1e-6);
    EXPECT_NEAR(FACOS(0.708f), radians(45), 1e-6);
    // The true cosine is already negative at this angle.
    EXPECT_GT(FCOS(radians(90.5f)), 0);
    EXPECT_EQ(FPOW(0, 0), 0);
    // With a negative base the fraction of the exponent is dropped: -2 to the third is -8.
    EXPECT_EQ(FPOW(-2, 3.7f), -8);
    EXPECT_EQ(FPOW(-2, -2), 0.25f);
}

TEST(SkinMath, EndsOnEveryInput) {
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    EXPECT_EQ(FEXP(1000), kInfinity);
    EXPECT_EQ(FEXP(-1000), 0);
    EXPECT_LT(FLOG(0), -1e30f);
    EXPECT_EQ(FLOG(kInfinity), kInfinity);
    EXPECT_NEAR(LLOG(INT64_MAX), 63 * std::log(2.0), 1e-3);
    EXPECT_LE(std::fabs(FSIN(1e30f)), 1);
    EXPECT_EQ(FSIN(kInfinity), 0);
    // A float this large is an even number, hence 1.
    EXPECT_EQ(FPOW(-1, 3e18f), 1);
}

TEST(SkinMath, RootsAndRandomNumbersRepeat) {
    for (float x = 1e-3f; x < 1e9f; x *= 1.9f) EXPECT_NEAR(FSQRT(x) / std::sqrt(x), 1, 1e-6) << x;
    EXPECT_LT(FSQRT(0), 1e-20f);
    uint32_t seed = 1;
    // The call also moves the seed on, so the sequence repeats from the same start.
    EXPECT_EQ(RANDOM(&seed), 476707713);
    EXPECT_EQ(seed, 662824084u);
}

}  // namespace
