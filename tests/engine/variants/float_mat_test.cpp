/*
 * Checks the singular value decomposition of float matrices by multiplying its parts together
 * again, and the cases in which it or the product is refused. floatMatDecompose() works on the
 * copy that floatMatCopy() puts into the FloatSvd, so the original remains for comparison.
 */
#include "engine/variants/float_mat.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "support/fail.h"

namespace tov {
namespace {

// Values from -1 to 1 in steps of 0.001, the same for the same seed.
FloatMat matrix(int rows, int cols, unsigned seed) {
    std::mt19937 random(seed);
    FloatMat m{rows, cols, Buf<float>::alloc(int64_t{rows} * cols)};
    for (float& v : m.data) v = static_cast<float>(random() % 2001) / 1000 - 1;
    return m;
}

TEST(FloatMat, IsTheProductOfItsDecomposition) {
    struct Shape {
        int rows, cols;
    };
    for (const Shape s :
         {Shape{1, 1}, Shape{3, 3}, Shape{8, 9}, Shape{7, 9}, Shape{20, 9}, Shape{2, 6}, Shape{0, 4}}) {
        SCOPED_TRACE(testing::Message() << s.rows << " x " << s.cols);
        const FloatMat a = matrix(s.rows, s.cols, 5);
        FloatSvd svd;
        ASSERT_EQ(floatMatCopy(svd, a), Status::ok);
        ASSERT_EQ(floatMatDecompose(svd), Status::ok);
        EXPECT_TRUE(std::is_sorted(svd.w.begin(), svd.w.end(), std::greater<>()));
        // A matrix with fewer rows than columns has no more singular values above 0 than rows; w
        // still has one entry for each column.
        for (int i = s.rows; i < s.cols; ++i) EXPECT_NEAR(svd.w[i], 0, 1e-6);
        FloatMat scaled{s.rows, s.cols, Buf<float>::alloc(int64_t{s.rows} * s.cols)}, product;
        for (int i = 0; i < s.rows; ++i)
            for (int j = 0; j < s.cols; ++j) scaled.at(i, j) = svd.a.at(i, j) * svd.w[j];
        ASSERT_EQ(floatMatMul(product, scaled, svd.v), Status::ok);
        for (int64_t i = 0; i < a.data.size(); ++i) EXPECT_NEAR(product.data[i], a.data[i], 1e-5);
        // The rows of V^T are perpendicular unit vectors, also those that belong to no row of the matrix.
        for (int i = 0; i < s.cols; ++i)
            for (int j = 0; j <= i; ++j) {
                float sum = 0;
                for (int k = 0; k < s.cols; ++k) sum += svd.v.at(i, k) * svd.v.at(j, k);
                // i == j becomes 1 on the diagonal and 0 elsewhere. With 0 x 4 this is the check
                // that remains, as there is no product to compare.
                EXPECT_NEAR(sum, i == j, 1e-5);
            }
    }
}

TEST(FloatMat, RefusesWhatHasNoResult) {
    FloatMat a = matrix(3, 3, 1);
    FloatSvd svd;
    a.data[4] = INFINITY;
    ASSERT_EQ(floatMatCopy(svd, a), Status::ok);
    EXPECT_EQ(floatMatDecompose(svd), Status::failed);
    FloatMat product;
    // 3 columns don't fit 2 rows.
    EXPECT_EQ(floatMatMul(product, a, matrix(2, 3, 1)), Status::invalid);
    a = matrix(4, 4, 1);
    ASSERT_EQ(floatMatMul(a, a, a), Status::ok) << "in place";
    // Copies anew in each run, because the decomposition overwrites what it works on.
    test::failEachAllocation([&] {
        const Status copied = floatMatCopy(svd, a);
        return copied == Status::ok ? floatMatDecompose(svd) : copied;
    });
}

}  // namespace
}  // namespace tov
