/*
 * Checks the numerical behaviour of the small matrix functions: decomposition, inversion,
 * products, ownership of storage, and rotations as angles, vectors and matrices. Most results are
 * tested through a property they must have, such as factors that multiply back to the input, an
 * inverse that gives the identity, or a Jacobian that agrees with finite differences. The rest are
 * compared with values worked out by hand. Limits are covered as well: singular and non-finite
 * input, integer overflow, failed allocations and shapes that don't fit.
 */
#include "tovalin/toolkit/smallmat.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numeric>
#include <random>
#include <vector>

#include "support/fail.h"

namespace tov {
namespace {

// Decomposes `a`, m rows by n columns, and checks the three factors. The function replaces `a` by
// U, puts the singular values into `w` and V, not its transpose, into `v`; `work` is scratch space
// for n numbers.
template <class T>
void expectDecomposed(int m, int n, std::vector<T> a, int32_t (*svd)(T*, int32_t, int32_t, T*, T*, T*),
                      double tolerance) {
    // The call overwrites `a`, so the input is kept for the comparison with the product.
    const std::vector<T> before = a;
    std::vector<T> w(n), v(n * n), work(n);
    ASSERT_EQ(svd(a.data(), m, n, w.data(), v.data(), work.data()), 1);
    for (int i = 0; i < n; ++i) {
        // Each value is compared with its successor and the last with zero, which together demands
        // descending order and no negative value.
        EXPECT_GE(w[i], i + 1 < n ? w[i + 1] : T{0});
        for (int j = 0; j < n; ++j) {
            double vv = 0, uu = 0;
            for (int k = 0; k < n; ++k) vv += v[k * n + i] * v[k * n + j];
            for (int k = 0; k < m; ++k) uu += a[k * n + i] * a[k * n + j];
            // The columns of both factors must be orthonormal even where a singular value is zero,
            // so U has to be completed there too.
            EXPECT_NEAR(vv, i == j, tolerance);
            EXPECT_NEAR(uu, i == j, tolerance);
        }
    }
    for (int r = 0; r < m; ++r) {
        for (int c = 0; c < n; ++c) {
            double sum = 0;
            for (int k = 0; k < n; ++k) sum += a[r * n + k] * w[k] * v[c * n + k];
            // The error allowed grows with the largest singular value, but never falls below
            // `tolerance` itself.
            EXPECT_NEAR(sum, before[r * n + c], tolerance * std::max(1.0, double{w[0]}));
        }
    }
}

TEST(SmallMat, MatricesAreTheProductOfTheirDecomposition) {
    // The fixed seed makes each run see the same matrices.
    std::mt19937 random(1);
    std::normal_distribution<double> normal;
    for (const auto& [m, n] : {std::pair{1, 1}, {3, 3}, {5, 3}, {7, 7}, {20, 9}}) {
        for (int kind = 0; kind < 4; ++kind) {
            std::vector<double> a(m * n);
            for (double& x : a) x = normal(random);
            // The last row becomes a copy of the first. In the 3x3 and 7x7 shapes this leaves a
            // singular value of zero.
            if (kind == 1) std::copy_n(a.begin(), n, a.end() - n);  // rank lost
            if (kind == 2) std::fill(a.begin(), a.end(), 0.0);
            if (kind == 3)
                for (int r = 0; r < m; ++r) a[r * n] = 0;  // a column of zeros
            expectDecomposed(m, n, a, dsvd, 1e-13);
            expectDecomposed(m, n, std::vector<float>(a.begin(), a.end()), STEREOREC_dsvd_F, 2e-5);
        }
    }
    // The diagonal 1, 3, 2 is out of order, so the values and their columns must be sorted.
    expectDecomposed(3, 3, {1, 0, 0, 0, 3, 0, 0, 0, 2}, STEREOREC_dsvd, 1e-15);

    // Fewer rows than columns is refused with 0, and neither the matrix nor the output may be
    // touched.
    double a[6] = {1, 2, 3, 4, 5, 6}, w[3] = {7, 7, 7}, v[9], work[3];
    EXPECT_EQ(dsvd(a, 2, 3, w, v, work), 0);
    EXPECT_EQ(a[5], 6);
    EXPECT_EQ(w[0], 7);
    float wide[6] = {};
    testing::internal::CaptureStderr();
    // The null outputs show that the shape is checked before anything is written through them.
    EXPECT_EQ(STEREOREC_dsvd_F(wide, 2, 3, nullptr, nullptr, nullptr), 0);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "#rows must be > #cols \n");
    // Damaged calibration brings such values here; what comes out doesn't matter.
    for (const double bad : {std::nan(""), HUGE_VAL, 1e300, 1e-300}) {
        // Squaring 1e300 overflows to infinity and squaring 1e-300 gives zero. The call must still
        // come to an end and report 1.
        double x[9] = {bad, 1, 2, 3, bad, 5, 6, 7, 8};
        EXPECT_EQ(dsvd(x, 3, 3, w, v, work), 1);
    }
}

TEST(SmallMat, InvertsWhatCanBeInverted) {
    const _tag_Matrix3 a = {{2, 1, 0, -1, 3, 4, 0.5, 0, 1}};
    _tag_Matrix3 b, product;
    for (const auto invert : {STEREOREC_Matrix3Invert, STEREOREC_Matrix3SVDInvert, Matrix3Invert}) {
        invert(&a, &b);
        STEREOREC_Matrix3MulMatrix3(&a, &b, &product);
        // In a 3x3 matrix stored row by row, the indices 0, 4 and 8 are the diagonal.
        for (int i = 0; i < 9; ++i) EXPECT_NEAR(product.m[i], i % 4 == 0, 1e-14) << i;
    }
    b = {{1e-17, 0, 0, 0, 1, 0, 0, 0, 1}};
    STEREOREC_Matrix3Invert(&b, &b);
    // The determinant, 1e-17, counts as zero, so the result is 1 and not 1e17. The next call
    // changes only this element and relies on the others having been left invertible.
    EXPECT_EQ(b.m[0], 1);
    // A determinant of 1e-15 is still divided by, which places the limit between the two values.
    b.m[0] = 1e-15;
    STEREOREC_Matrix3Invert(&b, &b);
    EXPECT_NEAR(b.m[0], 1e15, 1);
    _tag_Matrix3f f = {{1e-15f, 0, 0, 0, 1, 0, 0, 0, 1}};
    STEREOREC_Matrix3Invertf(&f, &f);
    EXPECT_FLOAT_EQ(f.m[0], 1e15f);

    b = {{4, 0, 0, 0, 2, 0, 0, 0, 1e-6}};
    STEREOREC_Matrix3SVDInvert(&b, &b);
    // The singular value 1e-6 is small beside 4 and is dropped: its place becomes 0, not 1e6.
    for (int i = 0; i < 9; ++i) EXPECT_NEAR(b.m[i], i == 0 ? 0.25 : i == 4 ? 0.5 : 0, 1e-15) << i;
    b = {};
    Matrix3SVDInvert(&b, &b);
    EXPECT_EQ(b.m[0], 0);
}

TEST(SmallMat, MatricesOfAnySize) {
    double a[] = {1, 2, 3, 4, 5, 6}, b[] = {1, 0, 2, 0, 1, -1}, d[4], t[6];
    const tag_TovMat ma = STEREOREC_tovMat(2, 3, a), mb = STEREOREC_tovMat(3, 2, b);
    tag_TovMat md = STEREOREC_tovMat(2, 2, d), mt = STEREOREC_tovMat(3, 2, t);
    STEREOREC_tovMatMul(&ma, &mb, &md);
    EXPECT_EQ(std::vector(d, d + 4), (std::vector<double>{8, -3, 20, -6}));
    STEREOREC_tovGetTranspose(&ma, &mt);
    EXPECT_EQ(std::vector(t, t + 6), (std::vector<double>{1, 4, 2, 5, 3, 6}));
    STEREOREC_tovSwapRows(&mt, 0, 2);
    STEREOREC_tovSwapCols(&mt, 0, 1);
    EXPECT_EQ(std::vector(t, t + 6), (std::vector<double>{6, 3, 5, 2, 4, 1}));

    constexpr int32_t most = std::numeric_limits<int32_t>::max();
    int32_t x[] = {most, most, 1, 1}, y[] = {1, 0, 1, 2}, z[4];
    const tag_TovMatI mx = {nullptr, 2, 2, x}, my = {nullptr, 2, 2, y};
    tag_TovMatI mz = {nullptr, 2, 2, z};
    STEREOREC_tovMatMulI(&mx, &my, &mz);
    // The first sum, most+most, stops at the largest integer, while the product most*2 in the
    // second element wraps to -2.
    EXPECT_EQ(std::vector(z, z + 4), (std::vector<int32_t>{most, -2, 2, 2}));
    STEREOREC_tovMatAddI(&mx, &my, &mz);
    // Plain addition wraps: most+1 becomes the smallest integer.
    EXPECT_EQ(z[0], std::numeric_limits<int32_t>::min());

    float from[6] = {1, 2, 3, 4, 5, 6}, to[6] = {};
    const tag_TovMatf wide = {nullptr, 2, 3, from};
    tag_TovMatf high = {nullptr, 3, 2, to}, same = {nullptr, 2, 3, to};
    testing::internal::CaptureStdout();
    // Both hold six elements, but 2x3 into 3x2 is still refused, with a message on standard output
    // and the target unchanged.
    STEREOREC_tovMatCopyf(&wide, &high);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "MatCopy error!\n");
    EXPECT_EQ(to[0], 0);
    STEREOREC_tovMatCopyf(&wide, &same);
    EXPECT_EQ(to[5], 6);
}

TEST(SmallMat, RecordsOwnTheirData) {
    // Goes on until a creation runs through without a forced failure. Each one before it must
    // return null.
    for (int n = 1;; ++n) {
        test::FailAllocation fail(n);
        tag_TovMatf* m = STEREOREC_tovCreateMatf(nullptr, 3, 4);
        if (fail.happened()) {
            EXPECT_EQ(m, nullptr);
            continue;
        }
        ASSERT_NE(m, nullptr);
        EXPECT_EQ(STEREOREC_tovmGetf(m, 2, 3), 0);
        STEREOREC_tovReleaseMatf(&m);
        EXPECT_EQ(m, nullptr);
        STEREOREC_tovReleaseMatf(&m);
        break;
    }
    EXPECT_EQ(STEREOREC_tovCreateMat(nullptr, -1, 4), nullptr);
    // About 2^62 elements of 8 bytes exceed even a 64-bit size, so the size calculation must not
    // wrap to something small.
    EXPECT_EQ(STEREOREC_tovCreateMat(nullptr, 0x7FFFFFFF, 0x7FFFFFFF), nullptr);
}

TEST(SmallMat, RotationsAsAnglesVectorsAndMatrices) {
    constexpr double pi = 3.141592653589793;
    double v[3];
    // Angles are in degrees, vectors in radians. Just one angle per case is nonzero, so the order
    // of the turns plays no part.
    const struct {
        void (*convert)(double, double, double, double*);
        double angles[3], vector[3];
    } cases[] = {{KSSC_Angle2Rad_Convert, {0, 0, 0}, {0, 0, 0}},
                 {KSSC_Angle2Rad_Convert, {0, 0, 90}, {0, 0, -pi / 2}},
                 {KSSC_Angle2Rad_Convert, {30, 0, 0}, {-pi / 6, 0, 0}},
                 {KSSC_Angle2Rad_Convert2, {90, 0, 0}, {0, 0, pi / 2}},
                 {KSSC_Angle2Rad_Convert2, {0, 20, 0}, {0, pi / 9, 0}},
                 {KSSC_Angle2Rad_Convert2, {0, 0, 10}, {pi / 18, 0, 0}}};
    for (const auto& c : cases) {
        c.convert(c.angles[0], c.angles[1], c.angles[2], v);
        for (int i = 0; i < 3; ++i) EXPECT_NEAR(v[i], c.vector[i], 1e-8);
    }

    // There and back, also close to half a turn and from a matrix that is scaled.
    for (const double angle : {1e-4, 0.5, 3.0, pi - 1e-7}) {
        for (const auto& axis : {std::array{0.6, 0.0, 0.8}, {0.48, -0.64, 0.6}, {0.0, 0.6, -0.8}}) {
            const double r[3] = {axis[0] * angle, axis[1] * angle, axis[2] * angle};
            _tag_Matrix3 m;
            tovRodriguesVec2Mat(r, &m, nullptr);
            for (double& e : m.m) e *= 1.01;
            rotationToVectorSvd(&m, v);
            // Close to half a turn, a vector and its opposite describe nearly the same rotation.
            // For pi-1e-7 they differ by only 2e-7, so either sign is accepted.
            const double sign = angle > 3.1 && v[0] * r[0] + v[1] * r[1] + v[2] * r[2] < 0 ? -1 : 1;
            for (int i = 0; i < 3; ++i) EXPECT_NEAR(sign * v[i], r[i], 1e-6) << angle;
        }
    }
    const _tag_Matrix3 half = {{1, 0, 0, 0, -1, 0, 0, 0, -1}};
    rotationToVectorSvd(&half, v);
    EXPECT_NEAR(v[0], pi, 1e-12);
}

TEST(SmallMat, JacobianIsTheDerivative) {
    double j[27];
    tag_TovMat jacobian = tovMat(3, 9, j);
    _tag_Matrix3 r, plus, minus;
    for (const auto& v : {std::array{0.3, -1.2, 0.7}, {0.0, 0.0, 0.0}, {1e-17, 0.0, 0.0}}) {
        tovRodriguesVec2Mat(v.data(), &r, &jacobian);
        for (int i = 0; i < 3; ++i) {
            auto a = v, b = v;
            // Central difference: one step of 1e-5 each way, hence the division by 2e-5. Row i of
            // the Jacobian holds the derivatives of the nine elements by v[i].
            a[i] += 1e-5, b[i] -= 1e-5;
            tovRodriguesVec2Mat(a.data(), &plus, nullptr);
            tovRodriguesVec2Mat(b.data(), &minus, nullptr);
            for (int k = 0; k < 9; ++k)
                EXPECT_NEAR(j[9 * i + k], (plus.m[k] - minus.m[k]) / 2e-5, 1e-9) << i << k;
        }
    }
    // There and back again changes nothing, so the product of both Jacobians is the identity.
    const float vf[3] = {0.3f, -1.2f, 0.7f}, none[3] = {};
    float rf[9], back[3], there[27], home[27];
    tag_TovMatf jThere = {nullptr, 3, 9, there}, jHome = {nullptr, 3, 9, home};
    // `vf` has to come last, because `rf` is compared with the double version after the loop.
    for (const float* v : {none, vf}) {
        tovRodriguesVec2Mat(v, rf, &jThere);
        tovRodriguesMat2Vec(rf, back, &jHome);
        for (int i = 0; i < 9; ++i) {
            EXPECT_NEAR(back[i % 3], v[i % 3], 1e-6);
            const float* const a = home + i / 3 * 9;
            // Row i/3 of one Jacobian times row i%3 of the other: i = 5 pairs rows 1 and 2 and
            // must give 0.
            EXPECT_NEAR(std::inner_product(a, a + 9, there + i % 3 * 9, 0.0), i % 4 == 0, 2e-6);
        }
    }
    const double vd[3] = {0.3, -1.2, 0.7};
    tovRodriguesVec2Mat(vd, &r, nullptr);
    for (int k = 0; k < 9; ++k) EXPECT_NEAR(rf[k], r.m[k], 1e-6);
}

}  // namespace
}  // namespace tov
