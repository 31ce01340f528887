/*
 * Tests the per-pixel arithmetic of the guided filter on its own, without images or windows. Six
 * pixels act as one window: their means and covariances go through inversion, the coefficients a
 * and b, and the final combination, which must give back the linear function the input was made
 * from. Two smaller tests cover a matrix that can't be inverted and the conversion to bytes.
 */
#include "engine/filters/guided_pixels.h"

#include <gtest/gtest.h>

#include <limits>

namespace tov {
namespace {

// An input that is a linear function of the guide: the arithmetic has to find it again.
TEST(GuidedPixels, FindALinearFunctionOfThreeChannels) {
    constexpr int kCount = 6;
    const uint8_t guide[3][kCount] = {
        {10, 40, 200, 90, 30, 120}, {5, 80, 60, 200, 10, 90}, {70, 20, 30, 40, 250, 1}};
    // Pixel 0 gives 20 - 5 + 35 + 7 = 57. The factors 2, -1, 0.5 and the offset 7 are what the
    // solver has to find.
    const auto input = [&](int i) { return 2.0f * guide[0][i] - guide[1][i] + 0.5f * guide[2][i] + 7; };
    const auto mean = [](auto value) {
        float sum = 0;
        for (int i = 0; i < kCount; ++i) sum += static_cast<float>(value(i));
        return sum / kCount;
    };
    // The covariance matrix is symmetric, so six of its nine elements are enough. kTriangleRow and
    // kTriangleColumn give the place of element k, and kTriangleElement leads back from a place to
    // k.
    float means[3], triangle[6], covariance[3];
    for (int c = 0; c < 3; ++c) means[c] = mean([&](int i) { return guide[c][i]; });
    for (int k = 0; k < 6; ++k) {
        const int a = kTriangleRow[k], b = kTriangleColumn[k];
        const float product = mean(guidedFilterMultiplyU8(guide[a], guide[b]));
        triangle[k] = a == b ? guidedFilterVariance(product, means[a], 0)
                             : guidedFilterCovariance(product, means[a], means[b]);
        EXPECT_EQ(kTriangleElement[a][b], k);
    }
    const float inputMean = mean(input);
    for (int c = 0; c < 3; ++c) {
        const float product = mean([&](int i) { return input(i) * guide[c][i]; });
        covariance[c] = guidedFilterCovariance(product, inputMean, means[c]);
    }
    // Each pointer is a row of length 1 inside triangle, so the inversion works in place and the
    // covariances are gone afterwards.
    float* const inverse[] = {triangle, triangle + 1, triangle + 2, triangle + 3, triangle + 4, triangle + 5};
    guidedFilterInvertCovariance(inverse, 1);
    const float a[] = {guidedFilterCoeffA<0>(covariance, inverse, 0),
                       guidedFilterCoeffA<1>(covariance, inverse, 0),
                       guidedFilterCoeffA<2>(covariance, inverse, 0)};
    const float* const guideMean[] = {means, means + 1, means + 2};
    const float b = guidedFilterCoeffB(inputMean, a, guideMean, 0);
    EXPECT_NEAR(a[0], 2, 1e-3);
    EXPECT_NEAR(a[1], -1, 1e-3);
    EXPECT_NEAR(a[2], 0.5f, 1e-3);
    // b takes up the errors of a multiplied by guide means of about 70 to 80, so 1e-3 there may
    // become nearly 0.1 here.
    EXPECT_NEAR(b, 7, 0.1);

    const uint8_t* const rows[] = {guide[0], guide[1], guide[2]};
    // Indices 0 to 2 select a and 3 selects b. The pixel index is ignored, as one set of
    // coefficients serves all six pixels.
    const auto coefficient = [&](int k, int) { return k < 3 ? a[k] : b; };
    for (int i = 0; i < kCount; ++i) EXPECT_NEAR(guidedFilterCombine(coefficient, rows, i), input(i), 0.1);
}

// The determinant is zero, and dividing by it would give infinities or NaN that spread into the
// picture. The result has to be zero instead.
TEST(GuidedPixels, LeaveAMatrixWithoutAnInverseFinite) {
    float zeros[6] = {};
    float* const rows[] = {zeros, zeros + 1, zeros + 2, zeros + 3, zeros + 4, zeros + 5};
    guidedFilterInvertCovariance(rows, 1);
    for (const float element : zeros) EXPECT_EQ(element, 0);
}

// Halves round up, and values beyond a byte stop at 0 or 255. NaN must become 0; converting it to
// an integer directly would be undefined behaviour.
TEST(GuidedPixels, RoundAndClamp) {
    const struct {
        float q;
        int level;
    } cases[] = {{-3, 0},
                 {0.49f, 0},
                 {0.5f, 1},
                 {254.4f, 254},
                 {254.5f, 255},
                 {1e9f, 255},
                 {std::numeric_limits<float>::quiet_NaN(), 0}};
    for (const auto& c : cases) EXPECT_EQ(guidedFilterToU8(c.q), c.level) << c.q;
}

}  // namespace
}  // namespace tov
