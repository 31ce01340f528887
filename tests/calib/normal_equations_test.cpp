/*
 * Checks the small dense-matrix routines and the least-squares solver against results that can be
 * had another way. Matrices are flat row-major vectors, and seeded random ones give the same
 * numbers in each run. The first two tests multiply results back together and so need no stored
 * answers, while the next two compare with values worked out by hand. The last test runs the
 * solver on the exported lens model and compares it with the direct function.
 */
#include "calib/normal_equations.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "support/fail.h"

namespace tov {
namespace {

using Matrix = std::vector<double>;

// The engine's 32-bit output divided by 2^31 lies in [0, 2), so the entries fall in [-1, 1).
Matrix randomMatrix(int rows, int cols, unsigned seed) {
    std::mt19937 random(seed);
    Matrix a(static_cast<size_t>(rows) * static_cast<size_t>(cols));
    for (double& v : a) v = random() / 2147483648.0 - 1;
    return a;
}

void expectNear(const Matrix& a, const Matrix& b, double tolerance) {
    // Stops before the loop could index past a shorter b. It leaves only this helper; the calling
    // test goes on.
    ASSERT_EQ(a.size(), b.size());
    for (size_t i = 0; i < a.size(); ++i) EXPECT_NEAR(a[i], b[i], tolerance) << i;
}

TEST(NormalEquations, DecomposesAndSolves) {
    for (const int n : {1, 2, 5, 8}) {
        const size_t count = static_cast<size_t>(n);
        Matrix a = randomMatrix(n, n, 1), l(a.size()), u(a.size()), work(a.size()), product(a.size());
        for (int i = 0; i < n; ++i) a[static_cast<size_t>(i * n + i)] += 4;  // needs no pivots
        KSSCfind_decomposition(a.data(), n, l.data(), u.data(), work.data());
        KSSCmultiply(l.data(), u.data(), n, product.data());
        expectNear(product, a, 1e-12);
        for (int i = 0; i < n * n; ++i) {
            // Above the diagonal l must be zero, below it u, and on it u must not be. For n = 2, i
            // = 1 looks at l, i = 2 at u, and i = 0 and 3 demand a nonzero u.
            EXPECT_EQ((i % n > i / n ? l : u)[static_cast<size_t>(i)] == 0, i % n != i / n);
        }
        const Matrix truth = randomMatrix(n, 1, 2);
        Matrix b(count), x(count);
        for (int i = 0; i < n * n; ++i) {
            b[static_cast<size_t>(i / n)] += a[static_cast<size_t>(i)] * truth[static_cast<size_t>(i % n)];
        }
        ASSERT_TRUE(KSSCmy_AX_EQ_B_BK(a.data(), b.data(), x.data(), n));
        expectNear(x, truth, 1e-12);
    }
}

// A pseudo-inverse X of A is the only matrix with A X A = A, X A X = X and both products symmetric.
TEST(NormalEquations, InvertsAlsoWhatIsSingular) {
    for (const int rank : {1, 3, 4}) {
        constexpr int m = 4;
        const Matrix j = randomMatrix(rank, m, 3);
        Matrix a(m * m), x(m * m), ax(m * m), xa(m * m), back(m * m);
        // J has as many random rows as the wanted rank, and JᵀJ has the rank of J, so ranks 1 and
        // 3 make the 4 x 4 matrix singular.
        KSSCmy_LEVMAR_TRANS_MAT_MAT_MULT(j.data(), a.data(), rank, m);
        EXPECT_EQ(KSSCmy_LEVMAR_PSEUDOINVERSE(a.data(), x.data(), m), rank);
        KSSCmultiply(a.data(), x.data(), m, ax.data());
        KSSCmultiply(x.data(), a.data(), m, xa.data());
        KSSCmultiply(ax.data(), a.data(), m, back.data());
        expectNear(back, a, 1e-9);
        KSSCmultiply(xa.data(), x.data(), m, back.data());
        // Entries of X grow as A nears a lower rank, so the tolerance grows with them.
        for (size_t i = 0; i < x.size(); ++i) EXPECT_NEAR(back[i], x[i], 1e-9 * (1 + std::fabs(x[i])));
        for (size_t r = 0; r < m; ++r) {
            for (size_t c = 0; c < r; ++c) {
                EXPECT_NEAR(ax[r * m + c], ax[c * m + r], 1e-8);
                EXPECT_NEAR(xa[r * m + c], xa[c * m + r], 1e-8);
            }
        }
    }
}

TEST(NormalEquations, CovarianceGrowsWithTheError) {
    const Matrix normal{4, 0, 0, 2};
    Matrix covariance(4);
    // The inverse diag(0.25, 0.5) is scaled by 6 / (5 - 2) = 2, which gives diag(0.5, 1).
    EXPECT_EQ(KSSCmy_LEVMAR_COVAR(normal.data(), covariance.data(), 6, 2, 5), 2);
    expectNear(covariance, {0.5, 0, 0, 1}, 1e-14);
    const Matrix nothing(4);
    EXPECT_EQ(KSSCmy_LEVMAR_COVAR(nothing.data(), covariance.data(), 6, 2, 5), 0);
    const test::FailAllocation fail(1);
    EXPECT_EQ(KSSCmy_LEVMAR_COVAR(normal.data(), covariance.data(), 6, 2, 5), 0);
}

TEST(NormalEquations, FindsDerivativesAndTheirEnd) {
    const auto model = [](double* p, double* values, int32_t, int32_t, void*) {
        values[0] = p[0] * p[1];
        values[1] = p[0] * p[0];
        values[2] = 5;
    };
    double p[] = {3, -2}, hx[3], stepped[3], jacobian[6];
    model(p, hx, 2, 3, nullptr);
    KSSCmy_LEVMAR_FDIF_FORW_JAC_APPROX(model, p, hx, stepped, 1e-6, jacobian, 2, 3, nullptr);
    // Rows are values and columns parameters: p0·p1 gives (p1, p0) = (-2, 3), p0² gives (6, 0) and
    // the constant (0, 0).
    const double expected[] = {-2, 3, 6, 0, 0, 0};
    for (int i = 0; i < 6; ++i) EXPECT_NEAR(jacobian[i], expected[i], 1e-3);
    EXPECT_EQ(p[0], 3);
    // True stands for a usable number here: the bound lies above 9.9e14 and no higher than 1e15,
    // and NaN gives false.
    EXPECT_TRUE(KSSCmyIsInfinite(-9.9e14));
    EXPECT_FALSE(KSSCmyIsInfinite(1e15));
    EXPECT_FALSE(KSSCmyIsInfinite(NAN));
    double e[2];
    // hx starts with -6 and 9, so e = p - hx = (9, -11).
    EXPECT_EQ(KSSCmy_LEVMAR_L2NRMXMY(e, p, hx, 2), 81 + 121);
    EXPECT_EQ(e[1], -11);
}

// The solver with the exported model finds the same ideal points as the function that needs no solver.
TEST(NormalEquations, ModelOfALensUndistortsItsPoints) {
    _undistPoints lens{1000, 1010, 640, 480, 0.01, 0.05, -0.02, 0, 0, 0, 0.01, 0, 0, 500, 505, 320, 240};
    const float seen[] = {100, 80, 1200, 900};
    float ideal[4];
    undistortionPoints(seen, ideal, 2, &lens);
    double p[] = {100, 80, 600, 450};
    const double x[] = {100, 80, 1200, 900};
    ASSERT_GT(
        KSSCmy_LEVMAR_DIF(4, 4, 1000, undistortPointFunc, p, x, nullptr, nullptr, nullptr, nullptr, &lens),
        0);
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(p[i], ideal[i], 1e-3);
}

}  // namespace
}  // namespace tov
