/*
 * Checks depth conversion, transposing, flipping and quarter turns on small matrices whose results
 * can be worked out by hand. Results are read back as bytes or doubles, so wrong order, rounding
 * or shape shows as a mismatch. Several calls use one matrix as both source and destination, and
 * the last test writes into caller memory with padded rows, where the padding must survive.
 */
#include "mat/convert.h"

#include <gtest/gtest.h>

#include <cmath>

#include "mat/matrix.h"
#include "mat/rotate.h"

namespace tov {
namespace {

using test::Bytes;
using test::bytes;
using test::matrix;

TEST(Convert, EveryDepth) {
    const struct {
        uint32_t from, to;
        double value, alpha, beta, expected;
    } cases[] = {
        {kU8, kS16, 200, 2, -1, 399},     {kF32, kU8, 2.7, 1, 0, 2},     {kF32, kS16, -2.7, 1, 0, -2},
        {kS32, kF32, 7, 0.5, 0, 3.5},     {kF64, kU8, 300, 1, 0, 255},   {kS8, kU16, -5, 1, 0, 0},
        {kF64, kF32, 0.5, 1, 0.25, 0.75}, {kF32, kS8, -1e9, 1, 0, -128}, {kF32, kS32, 1e12, 1, 0, 2147483647},
        {kF32, kS16, NAN, 1, 0, 0},       {kF64, kU8, NAN, 1, 0, 0}};
    // The value starts as a double, takes the source depth, is scaled and shifted into the target
    // depth, and returns as a double. So 200 gives 200 * 2 - 1 = 399, 2.7 and -2.7 lose their
    // fractions, 300 stops at 255 and NAN becomes 0.
    for (const auto& c : cases) {
        ImageMat number, src, dst, result;
        matCreate(number, 1, 1, kF64);
        *number.row<double>(0) = c.value;
        ASSERT_EQ(matConvertTo(number, src, c.from), Status::ok);
        ASSERT_EQ(matConvertTo(src, dst, c.to, c.alpha, c.beta), Status::ok);
        ASSERT_EQ(matConvertTo(dst, result, kF64), Status::ok);
        EXPECT_EQ(*result.row<double>(0), c.expected) << c.from << " to " << c.to;
    }
    ImageMat two = matrix(1, {1, 2}, kU8C2);
    ImageMat other;
    // A two-channel pixel can't become a one-channel type, but the destination has already taken
    // the requested size and type when the call fails.
    EXPECT_EQ(matConvertTo(two, other, kS16), Status::invalid);
    EXPECT_TRUE(other.cols == 1 && other.type == kS16);
    ASSERT_EQ(matConvertTo(two, two, kS16C2), Status::ok);  // onto itself
    EXPECT_EQ(two.row<int16_t>(0)[1], 2);
}

TEST(Convert, TransposeFlipAndRotate) {
    const ImageMat m = matrix(2, {1, 2, 3, 4, 5, 6});
    ImageMat t = matrix(3, Bytes(6)), square = matrix(2, {1, 2, 3, 4}), row = matrix(1, {1, 2, 3}),
             line = matrix(2, Bytes(6)), wide = matrix(3, Bytes(12), kU16);
    ASSERT_EQ(matTranspose(m, t), Status::ok);
    EXPECT_EQ(bytes(t), (Bytes{1, 4, 2, 5, 3, 6}));
    ASSERT_EQ(matTranspose(square, square), Status::ok);
    EXPECT_EQ(bytes(square), (Bytes{1, 3, 2, 4}));
    // `line` starts with six bytes and ends with three, so a one-row source gives the destination
    // a new shape.
    ASSERT_EQ(matTranspose(row, line), Status::ok);
    EXPECT_EQ(bytes(line), (Bytes{1, 2, 3}));
    // `square` has the wrong shape for the 3 by 2 result. `wide` has the right one, three rows of
    // two kU16, but the wrong type.
    for (ImageMat* const other : {&square, &wide}) EXPECT_EQ(matTranspose(m, *other), Status::invalid);
    for (const auto& [code, expected] : {std::pair{1, Bytes{3, 2, 1, 6, 5, 4}},
                                         {0, Bytes{4, 5, 6, 1, 2, 3}},
                                         {-1, Bytes{6, 5, 4, 3, 2, 1}}}) {
        ImageMat other = matrix(2, Bytes(6)), self;
        EXPECT_EQ(matCopyTo(m, self), Status::ok);
        ASSERT_EQ(matFlip(m, other, code), Status::ok);
        ASSERT_EQ(matFlip(self, self, code), Status::ok);
        EXPECT_EQ(bytes(other), expected) << code;
        EXPECT_EQ(bytes(self), expected) << code;
    }
    // The two pixels swap places while the channels inside each keep their order.
    const ImageMat pairs = matrix(1, {1, 2, 3, 4}, kU8C2);
    ImageMat turned = matrix(1, Bytes(4), kU8C2);
    ASSERT_EQ(matFlipHoriz(pairs, turned), Status::ok);
    EXPECT_EQ(bytes(turned), (Bytes{3, 4, 1, 2}));
    ASSERT_EQ(rotateMat(nullptr, 90, m, turned), Status::ok);
    EXPECT_EQ(bytes(turned), (Bytes{4, 1, 5, 2, 6, 3}));
    ASSERT_EQ(rotateMat(nullptr, 270, turned, turned), Status::ok);
    EXPECT_EQ(bytes(turned), bytes(m));
    EXPECT_EQ(rotateMat(nullptr, 45, m, turned), Status::unsupported);
}

TEST(Convert, ResultsLandWhereTheDestinationLies) {
    const ImageMat m = matrix(2, {1, 2, 3, 4, 5, 6});
    uint8_t pixels[12] = {};
    ImageMat window;
    matWrapData(window, pixels, 2, 3, 4, kU8);
    ASSERT_EQ(matTranspose(m, window), Status::ok);
    EXPECT_EQ(Bytes(pixels, pixels + 12), (Bytes{1, 4, 0, 0, 2, 5, 0, 0, 3, 6, 0, 0}));
    ASSERT_EQ(rotateMat(nullptr, 90, m, window), Status::ok);
    EXPECT_EQ(Bytes(pixels, pixels + 12), (Bytes{4, 1, 0, 0, 5, 2, 0, 0, 6, 3, 0, 0}));
    // The window now covers 4, 1 and 5, 2, so transposing it in place swaps just the 1 and the 5.
    matWrapData(window, pixels, 2, 2, 4, kU8);
    ASSERT_EQ(matTranspose(window, window), Status::ok);
    EXPECT_EQ(Bytes(pixels, pixels + 6), (Bytes{4, 5, 0, 0, 1, 2}));
}

}  // namespace
}  // namespace tov
