/*
 * Checks products and inverses of Mat3 with numbers that come out exactly.
 */
#include "base/mat3.h"

#include <gtest/gtest.h>

namespace tov {
namespace {

TEST(Mat3, InverseUndoes) {
    const Mat3 a{{2, 0, 5, 0, 4, -3, 0, 0, 8}};
    EXPECT_EQ(a * inverse(a), Mat3{});
    // The determinant is zero here, and the result is the adjugate, not divided by anything.
    EXPECT_EQ(inverse(Mat3{{1, 2, 3, 4, 5, 6, 7, 8, 9}}), (Mat3{{-3, 6, -3, 6, -12, 6, -3, 6, -3}}));
}

}  // namespace
}  // namespace tov
