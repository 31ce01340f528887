/*
 * Checks the fixed-size 2x2 and 3x3 routines on matrices of doubles, mostly with the result
 * written over a source. Matrices go in and come out as flat lists in row order, which relies on
 * the rows lying next to each other in memory.
 */
#include "mat/variants/small_transforms.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace tov {
namespace {

using Values = std::vector<double>;

ImageMat matOf(int side, const Values& values) {
    ImageMat m;
    matCreate(m, side, side, kF64);
    std::copy(values.begin(), values.end(), m.row<double>(0));
    return m;
}
Values valuesOf(const ImageMat& m) {
    const double* const first = m.row<double>(0);
    return {first, first + m.total()};
}

TEST(SmallTransforms, InvertsAndKeepsTheAdjugateOfSingularOnes) {
    const struct {
        int side;
        // A singular matrix has no inverse, so its adjugate is left undivided: {1, 2, 2, 4} gives
        // {4, -2, -2, 1}. The status is ok here too, so a caller can't tell the cases apart by it.
        Values a, inverse;
    } cases[] = {
        {3, {2, 0, 0, 0, 4, 0, 0, 0, 8}, {0.5, 0, 0, 0, 0.25, 0, 0, 0, 0.125}},
        {3, {0, 1, 0, 0, 0, 1, 1, 0, 0}, {0, 0, 1, 1, 0, 0, 0, 1, 0}},
        {3, {1, 2, 3, 4, 5, 6, 7, 8, 9}, {-3, 6, -3, 6, -12, 6, -3, 6, -3}},
        {2, {1, 2, 3, 4}, {-2, 1, 1.5, -0.5}},
        {2, {1, 2, 2, 4}, {4, -2, -2, 1}},
    };
    for (const auto& c : cases) {
        ImageMat m = matOf(c.side, c.a);
        ASSERT_EQ((c.side == 3 ? mat3x3Invert : mat2x2Invert)(m, m), Status::ok);
        // Exact comparison works because these results are all exact in binary.
        EXPECT_EQ(valuesOf(m), c.inverse);
    }
}

TEST(SmallTransforms, MultipliesIntoASource) {
    ImageMat a = matOf(3, {1, 2, 3, 4, 5, 6, 7, 8, 10}), one;
    const ImageMat b = matOf(3, {0, 1, 0, 1, 0, 0, 0, 0, 2});
    // The target is also the left factor, so an element written too early would spoil the rest of
    // its row.
    ASSERT_EQ(mat3x3Multiply(a, b, a), Status::ok);
    EXPECT_EQ(valuesOf(a), (Values{2, 1, 6, 5, 4, 12, 8, 7, 20}));
    ASSERT_EQ(mat3x3Identity(one), Status::ok);
    ASSERT_EQ(mat3x3Multiply(one, b, one), Status::ok);
    EXPECT_EQ(valuesOf(one), valuesOf(b));
}

TEST(SmallTransforms, LeavesTheResultAloneForOtherMatrices) {
    // The content of floats is never set; its type alone must get it refused.
    ImageMat floats, dst = matOf(3, {1, 2, 3, 4, 5, 6, 7, 8, 9});
    matCreate(floats, 3, 3, kF32);
    const Values before = valuesOf(dst);
    EXPECT_EQ(mat3x3Multiply(dst, floats, dst), Status::invalid);
    EXPECT_EQ(mat3x3Invert(floats, dst), Status::invalid);
    EXPECT_EQ(mat2x2Invert(dst, dst), Status::invalid);
    EXPECT_EQ(valuesOf(dst), before);
}

}  // namespace
}  // namespace tov
