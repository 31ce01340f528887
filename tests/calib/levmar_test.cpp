/*
 * Runs the least-squares solver on small models with a known solution, then on cases that must
 * stop it. The solver hands parameters to a model function, which fills in the values it predicts.
 * It improves p in place and reports the remaining error in info[1], the reason for stopping in
 * info[6] and the evaluations in info[7].
 */
#include <gtest/gtest.h>

#include <cmath>

#include "support/fail.h"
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
    // The measurements come from the model itself, so an exact fit exists and the error can get
    // close to 0.
    decay(truth, x, 2, 40, nullptr);
    EXPECT_GT(KSSCmy_LEVMAR_DIF(2, 40, 1000, decay, p, x, nullptr, info, nullptr, nullptr, nullptr), 0);
    EXPECT_NEAR(p[0], 3, 1e-7);
    EXPECT_NEAR(p[1], 1.7, 1e-7);
    EXPECT_LT(info[1], 1e-12);
    EXPECT_LT(info[7], 100);  // evaluations
}

TEST(LeastSquares, SaysWhyItStopped) {
    const auto infinite = [](double*, double* values, int32_t, int32_t n, void*) {
        // 1e16 is finite, and so is the sum of two squares, 2e32; the run has to end with reason 7
        // all the same.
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
    const double x[] = {1, 3};
    double p[] = {0, 0};
    // 1 + 2 * i fits both measurements, so the -1 must come from the failed allocation.
    const test::FailAllocation fail(2);
    EXPECT_EQ(KSSCmy_LEVMAR_DIF(2, 2, 10, line, p, x, nullptr, nullptr, nullptr, nullptr, nullptr), -1);
    EXPECT_TRUE(fail.happened());
}

}  // namespace
}  // namespace tov
