/*
 * Multiplies small byte matrices, first with shapes that don't fit, then with ones that do.
 */
#include "mat/variants/multiply.h"

#include <gtest/gtest.h>

#include "mat/matrix.h"

namespace tov {
namespace {

using test::Bytes;
using test::bytes;
using test::matrix;

TEST(Multiply, IntegersWrapAndShapesMustFit) {
    const ImageMat a = matrix(2, {200, 1, 0, 3, 4, 5}), b = matrix(3, {2, 0, 1, 7, 0, 1});
    ImageMat product = matrix(1, {9});
    EXPECT_EQ(matMultiply(a, a, product), Status::invalid);
    // A refused product keeps its old shape and content.
    EXPECT_EQ(bytes(product), Bytes{9});
    ASSERT_EQ(matMultiply(a, b, product), Status::ok);
    // The first element is 200 * 2 + 1 * 1 = 401, which wraps to 401 - 256 = 145.
    EXPECT_EQ(bytes(product), (Bytes{145, 7, 10, 33}));
}

}  // namespace
}  // namespace tov
