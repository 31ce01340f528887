#include <gtest/gtest.h>

#include <cmath>

#include "tovalin/toolkit/rectification.h"

namespace tov {
namespace {

/// a exp(-b t) at t = 0, 0.1, ...
void decay(double* p, double* values, int32_t, int32_t n, void*) {
    for (int i = 0; i < n; ++i) values[i] = p[0] * std::exp(-p[1] * 0.1 * i);
}

void line(double* p, double* values, int32_t, int32_t n, void*) {
    for (int i = 0; i < n; ++i) values[i] = p[0] + p[1] * i;
}

TEST(LeastSquares, FindsTheParametersOfAModel) {
    double truth[] = {3, 1.7}, x[40], p[] = {1, 0.2}, info[10];
    decay(truth, x, 2, 40, nullptr);
    EXPECT_GT(KSSCmy_LEVMAR_DIF(2, 40, 1000, decay, p, x, nullptr, info, nullptr, nullptr, nullptr), 0);
    EXPECT_NEAR(p[0], 3, 1e-7);
    EXPECT_NEAR(p[1], 1.7, 1e-7);
    EXPECT_LT(info[1], 1e-12);
    EXPECT_LT(info[7], 100);  // evaluations
}

TEST(LeastSquares, KnowsHowSureItIs) {
    // Measurements 0.1 above and below a line.
    double x[10], p[] = {0, 0}, covariance[4];
    for (int i = 0; i < 10; ++i) x[i] = 1 + 2 * i + (i % 2 ? 0.1 : -0.1);
    ASSERT_GT(KSSCmy_LEVMAR_DIF(2, 10, 100, line, p, x, nullptr, nullptr, nullptr, covariance, nullptr), 0);
    double error = 0;
    for (int i = 0; i < 10; ++i) error += std::pow(x[i] - p[0] - p[1] * i, 2);
    // (J^T J)^-1 for t = 0..9: sum 45, sum of squares 285, determinant 825.
    EXPECT_NEAR(covariance[0], error / 8 * 285 / 825, 1e-8);
    EXPECT_NEAR(covariance[1], error / 8 * -45 / 825, 1e-8);
    EXPECT_NEAR(covariance[2], covariance[1], 1e-12);
    EXPECT_NEAR(covariance[3], error / 8 * 10 / 825, 1e-8);
}

/// One point says nothing about a slope. What the data leave open must not look like a huge uncertainty.
TEST(LeastSquares, LeavesOutWhatTheDataDoNotSay) {
    const auto atOne = [](double* p, double* values, int32_t, int32_t n, void*) {
        std::fill_n(values, n, p[0] + p[1]);
    };
    const double x[] = {1.1, 0.9, 1.1, 0.9};
    double p[] = {0, 0}, covariance[4];
    ASSERT_GE(KSSCmy_LEVMAR_DIF(2, 4, 100, atOne, p, x, nullptr, nullptr, nullptr, covariance, nullptr), 0);
    // (J^T J)^+ is 1 / 16 everywhere, the variance 0.04 / 3.
    for (const double c : covariance) EXPECT_NEAR(c, 0.04 / 3 / 16, 1e-8);
}

TEST(LeastSquares, SaysWhyItStopped) {
    const auto infinite = [](double*, double* values, int32_t, int32_t n, void*) {
        std::fill_n(values, n, 1e16);
    };
    const auto constant = [](double*, double* values, int32_t, int32_t n, void*) {
        std::fill_n(values, n, 1.0);
    };
    const struct {
        const char* what;
        TovModelFunction model;
        int n, most, result, reason;
    } cases[] = {
        {"no iteration allowed", line, 2, 0, 0, 3},   {"infinite at the start", infinite, 2, 10, -1, 7},
        {"no influence", constant, 2, 10, 0, 1},      {"solved before", line, 2, 10, 0, 6},
        {"too few measurements", line, 1, 10, -1, 0},
    };
    for (const auto& c : cases) {
        const double x[] = {0, 0};
        double p[] = {0, 0}, info[10] = {};
        EXPECT_EQ(KSSCmy_LEVMAR_DIF(2, c.n, c.most, c.model, p, x, nullptr, info, nullptr, nullptr, nullptr),
                  c.result)
            << c.what;
        EXPECT_EQ(info[6], c.reason) << c.what;
    }
}

}  // namespace
}  // namespace tov
