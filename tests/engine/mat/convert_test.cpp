/*
 * Exercises the matrix and image helpers on inputs small enough to work out by hand: conversion
 * between depths, transposing, flipping, rotating, multiplying, drawing and copying two-plane
 * images. The helper matrix builds an input from a list of bytes, and bytes reads a result back
 * for comparison. Beyond the values, the tests pin how destinations behave: when they are
 * reshaped, when they are refused, and that a wrapped buffer is written in place without touching
 * the gaps between its rows.
 */
#include "engine/mat/convert.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <vector>

#include "base/mat3.h"
#include "engine/mat/draw.h"
#include "engine/mat/image_desc.h"
#include "engine/mat/multiply.h"
#include "engine/mat/rotate.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

ImageMat matrix(int rows, std::vector<uint8_t> values, uint32_t type = kU8) {
    ImageMat m;
    // The column count follows from the bytes: 12 bytes in 3 rows of kU16 give 12 / 3 / 2 = 2
    // columns. The plain copy below relies on new rows lying back to back.
    matCreate(m, rows, static_cast<int>(values.size()) / rows / matElementSize(type), type);
    std::copy(values.begin(), values.end(), m.data);
    return m;
}

// Covers whole steps, so for a matrix with gaps between its rows the gaps are included.
std::vector<uint8_t> bytes(const ImageMat& m) { return {m.data, m.data + m.rows * m.step}; }
using Bytes = std::vector<uint8_t>;

TEST(Convert, EveryDepth) {
    // The result is value * alpha + beta, as in 200 * 2 - 1 = 399. Fractions are cut towards zero
    // (-2.7 gives -2), values out of range stop at the nearest limit, and NaN becomes 0 in integer
    // types.
    const struct {
        uint32_t from, to;
        double value, alpha, beta, expected;
    } cases[] = {
        {kU8, kS16, 200, 2, -1, 399},     {kF32, kU8, 2.7, 1, 0, 2},     {kF32, kS16, -2.7, 1, 0, -2},
        {kS32, kF32, 7, 0.5, 0, 3.5},     {kF64, kU8, 300, 1, 0, 255},   {kS8, kU16, -5, 1, 0, 0},
        {kF64, kF32, 0.5, 1, 0.25, 0.75}, {kF32, kS8, -1e9, 1, 0, -128}, {kF32, kS32, 1e12, 1, 0, 2147483647},
        {kF32, kS16, NAN, 1, 0, 0},       {kF64, kU8, NAN, 1, 0, 0}};
    for (const auto& c : cases) {
        ImageMat number, src, dst, result;
        matCreate(number, 1, 1, kF64);
        *number.row<double>(0) = c.value;
        // The value starts as a double and first takes on the source depth; the result goes back
        // to double, so one comparison serves all depths.
        ASSERT_EQ(matConvertTo(number, src, c.from), Status::ok);
        ASSERT_EQ(matConvertTo(src, dst, c.to, c.alpha, c.beta), Status::ok);
        ASSERT_EQ(matConvertTo(dst, result, kF64), Status::ok);
        EXPECT_EQ(*result.row<double>(0), c.expected) << c.from << " to " << c.to;
    }
    ImageMat two = matrix(1, {1, 2}, kU8C2);
    ImageMat other;
    // The channel counts differ, so the conversion is refused, yet the destination has already
    // been given its new shape and type.
    EXPECT_EQ(matConvertTo(two, other, kS16), Status::invalid);
    EXPECT_TRUE(other.cols == 1 && other.type == kS16);
    // The elements grow from one byte to two, so the source pixels must outlive the replacement of
    // the matrix's own storage.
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
    // The 2 x 3 destination takes on the 3 x 1 shape of the result, which is why bytes returns
    // just three values.
    ASSERT_EQ(matTranspose(row, line), Status::ok);
    EXPECT_EQ(bytes(line), (Bytes{1, 2, 3}));
    // Six bytes do not fit the four of square, and wide has the right shape but another element
    // type.
    for (ImageMat* const other : {&square, &wide}) EXPECT_EQ(matTranspose(m, *other), Status::invalid);
    // Code 1 reverses the columns, 0 the rows and -1 both.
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
    // A pixel's two channels must move together; reversing single bytes would give 4, 3, 2, 1.
    const ImageMat pairs = matrix(1, {1, 2, 3, 4}, kU8C2);
    ImageMat turned = matrix(1, Bytes(4), kU8C2);
    ASSERT_EQ(matFlipHoriz(pairs, turned), Status::ok);
    EXPECT_EQ(bytes(turned), (Bytes{3, 4, 1, 2}));
    // A quarter turn clockwise: the first row of the result is the first column read from the
    // bottom, 4 then 1. The destination changes its shape and type on the way.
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
    // Here the width comes before the height: two columns and three rows, four bytes apart. The
    // last two bytes of a row lie outside the window and must stay 0.
    matWrapData(window, pixels, 2, 3, 4, kU8);
    ASSERT_EQ(matTranspose(m, window), Status::ok);
    EXPECT_EQ(Bytes(pixels, pixels + 12), (Bytes{1, 4, 0, 0, 2, 5, 0, 0, 3, 6, 0, 0}));
    ASSERT_EQ(rotateMat(nullptr, 90, m, window), Status::ok);
    EXPECT_EQ(Bytes(pixels, pixels + 12), (Bytes{4, 1, 0, 0, 5, 2, 0, 0, 6, 3, 0, 0}));
    // The same buffer seen as its upper 2 x 2 corner, which holds 4, 1 and 5, 2 from the rotation
    // before.
    matWrapData(window, pixels, 2, 2, 4, kU8);
    ASSERT_EQ(matTranspose(window, window), Status::ok);
    EXPECT_EQ(Bytes(pixels, pixels + 6), (Bytes{4, 5, 0, 0, 1, 2}));
}

// Turns by 90 degrees with a pool and back by 270 without one. The round trip alone would also
// pass if both directions were swapped, so the corner is checked in between: the lower left pixel
// must arrive at the upper left.
template <class T, class Rotate>
void expectToComeBack(Rotate rotate) {
    test::Pool pool;
    for (const test::Size s : test::kTrickySizes) {
        test::GuardedPlane<T> src(s.width, s.height, 1), turned(s.height, s.width, 2),
            back(s.width, s.height, 3);
        ASSERT_EQ(rotate(pool, 90, src, turned), Status::ok);
        EXPECT_EQ(std::memcmp(turned.plane().row(0), src.plane().row(s.height - 1), sizeof(T)), 0);
        ASSERT_EQ(rotate(nullptr, 270, turned, back), Status::ok);
        EXPECT_EQ(std::memcmp(back.pixels().data(), src.pixels().data(), sizeof(T) * back.pixels().size()),
                  0);
        EXPECT_EQ(rotate(pool, 45, src, back), Status::unsupported);
    }
}

TEST(Rotate, EveryPixelSizeComesBackWhole) {
    expectToComeBack<uint8_t>(rotatePlane8);
    expectToComeBack<ChromaPair>(rotatePlane16);
    expectToComeBack<Bgr>(rotatePlane24);
    expectToComeBack<uint32_t>(rotatePlane32);

    test::GuardedPlane<Bgr> src(5, 3, 1), dst(5, 3, 2);
    EXPECT_EQ(rotatePlane24(nullptr, 0, src, dst), Status::ok);
    // 5 x 3 pixels of three bytes; a turn by 0 degrees is a plain copy.
    EXPECT_EQ(std::memcmp(dst.pixels().data(), src.pixels().data(), 45), 0);
}

TEST(Mat3, InverseUndoes) {
    const Mat3 a{{2, 0, 5, 0, 4, -3, 0, 0, 8}};
    // The determinant is 64, a power of two, so the divisions are exact and the product can be
    // compared for equality with the default matrix, the identity.
    EXPECT_EQ(a * inverse(a), Mat3{});
    // This matrix has determinant 0; the expected result is its adjugate, not divided by anything.
    EXPECT_EQ(inverse(Mat3{{1, 2, 3, 4, 5, 6, 7, 8, 9}}), (Mat3{{-3, 6, -3, 6, -12, 6, -3, 6, -3}}));
}

TEST(Multiply, IntegersWrapAndShapesMustFit) {
    const ImageMat a = matrix(2, {200, 1, 0, 3, 4, 5}), b = matrix(3, {2, 0, 1, 7, 0, 1});
    ImageMat product = matrix(1, {9});
    EXPECT_EQ(matMultiply(a, a, product), Status::invalid);
    EXPECT_EQ(bytes(product), Bytes{9});
    ASSERT_EQ(matMultiply(a, b, product), Status::ok);
    // 200 * 2 + 1 * 1 = 401 wraps to 145 in a byte instead of stopping at 255.
    EXPECT_EQ(bytes(product), (Bytes{145, 7, 10, 33}));
}

int64_t drawn(const ImageMat& m) { return std::count(m.data, m.data + m.rows * m.step, 7); }

// Pixels up to radius - 0.5 from the centre must be set and those beyond radius + 0.5 must not;
// the ring between is left open. For radius 3, (2, 1) at 2.24 is inside, (3, 2) at 3.61 is outside
// and (3, 0) may be either. Radius 0 draws nothing.
TEST(Draw, DiscsAreRound) {
    for (int radius = 0; radius <= 12; ++radius) {
        ImageMat m = matrix(31, Bytes(31 * 31)), corner = matrix(31, Bytes(31 * 31));
        drawCircle(m, {15, 15}, radius, {{7}}, true);
        drawCircle(corner, {0, 0}, radius, {{7}}, true);
        for (int y = -15; y <= 15; ++y) {
            for (int x = -15; x <= 15; ++x) {
                const bool set = m.row(15 + y)[15 + x] == 7;
                const double distance = std::hypot(x, y);
                if (distance <= radius - 0.5) {
                    EXPECT_TRUE(set) << radius << ": " << x << ", " << y;
                }
                if (distance > radius + 0.5 || radius == 0) {
                    EXPECT_FALSE(set) << radius << ": " << x << ", " << y;
                }
                if (x >= 0 && y >= 0) {
                    // A disc centred on the image's corner must show the same quarter as one that
                    // lies fully inside.
                    EXPECT_EQ(corner.row(y)[x], m.row(15 + y)[15 + x]);
                }
            }
        }
    }
}

TEST(Draw, LinesAndRectanglesStayInside) {
    ImageMat m = matrix(10, Bytes(100));
    drawRectangle(m, {2, 3, 4, 2}, {{7}}, true);
    EXPECT_EQ(drawn(m), 8);
    // The outline runs entirely outside the image, so the count stays at 8.
    drawRectangle(m, {-5, -5, 100, 100}, {{7}}, false);
    EXPECT_EQ(drawn(m), 8);
    matSetTo(m, {});
    drawLine(m, {9, 2}, {0, 0}, {{7}});
    // One pixel per column, as the line is wider than it is high.
    EXPECT_EQ(drawn(m), 10);
    EXPECT_EQ(m.row(0)[0], 7);
    EXPECT_EQ(m.row(2)[9], 7);
    drawLine(m, {-500, 5}, {700, 5}, {{7}});
    EXPECT_EQ(drawn(m), 20);
    // Entirely to the left of the image, so it adds nothing.
    drawLine(m, {-5, -5}, {-1, 20}, {{7}});
    drawLine(m, {4, -300}, {4, 300}, {{7}});
    EXPECT_EQ(drawn(m), 28);  // two of ten were drawn before
}

TEST(ImageDesc, CopiesRectanglesWithTheirChroma) {
    __tag_PXFR_OFFSCREEN a{}, b{};
    ASSERT_EQ(imageRecordAlloc(nullptr, 12, 10, TOV_NV21, a), Status::ok);
    ASSERT_EQ(imageRecordAlloc(nullptr, 12, 10, TOV_NV21, b), Status::ok);
    // The 120 bytes of luma and 60 of chroma form one block. The source runs from 1 to 180 and so
    // has no zero, which lets the zeros left in b count the bytes not copied.
    for (int i = 0; i < 180; ++i) a.planes[0][i] = static_cast<uint8_t>(i + 1), b.planes[0][i] = 0;
    EXPECT_EQ(copyNvImageRect(a, {3, 3, 9, 7}, b, {3, 3, 9, 7}), Status::ok);
    EXPECT_EQ(b.planes[0][3 * 12 + 3], a.planes[0][3 * 12 + 3]);
    EXPECT_EQ(b.planes[1][12 + 2], a.planes[1][12 + 2]);
    // The rectangle is left, top, right, bottom: 6 x 4 luma bytes and two chroma rows of 6 bytes.
    // Its odd corner (3, 3) rounds down to chroma pair 1 of row 1, hence the offset 12 + 2 above.
    EXPECT_EQ(std::count(b.planes[0], b.planes[0] + 180, 0), 180 - 4 * 6 - 2 * 6);
    EXPECT_EQ(copyNvImageRect(a, {3, 3, 9, 7}, b, {3, 3, 9, 8}), Status::invalid);
    EXPECT_EQ(copyNvImageRect(a, {8, 3, 14, 7}, b, {0, 0, 6, 4}), Status::invalid);
    EXPECT_EQ(copyNvImage(a, b), Status::ok);
    EXPECT_TRUE(std::equal(a.planes[0], a.planes[0] + 180, b.planes[0]));

    // Bytes of colour go over as whole images only.
    a.format = b.format = TOV_BGR888;
    a.width = b.width = 4;
    EXPECT_EQ(copyNvImageRect(a, {0, 0, 2, 2}, b, {0, 0, 2, 2}), Status::unsupported);
    EXPECT_EQ(copyNvImage(a, b), Status::ok);
    // The chroma lies in the same block as the luma, so one call per image releases both.
    PlatMemFree(nullptr, a.planes[0]);
    PlatMemFree(nullptr, b.planes[0]);
}

TEST(ImageDesc, DescriptionsPointToTheirPixels) {
    ImageMat m = matrix(2, Bytes(18), kU8C3);
    test::GuardedPlane<uint8_t> plane(6, 4);
    test::GuardedPlane<ChromaPair> pairs(3, 2);
    const Plane<uint8_t> p = plane;
    const Plane<ChromaPair> c = pairs;
    const struct {
        __tag_PXFR_OFFSCREEN image;
        uint32_t format;
        int width, height;
        const void *first, *second;
        ptrdiff_t pitch;
    } cases[] = {{matAsColorImage(m), TOV_BGR888, 3, 2, m.data, nullptr, 9},
                 {matAsGrayImage(matrix(3, Bytes(12))), TOV_GRAY8, 4, 3, nullptr, nullptr, 4},
                 {rawAsGrayImage(p), TOV_GRAY8, 6, 4, p.data, nullptr, p.pitch},
                 {twoPlaneAsImageNv21(p, c), TOV_NV21, 6, 4, p.data, c.data, p.pitch}};
    for (const auto& k : cases) {
        EXPECT_EQ(k.image.format, k.format);
        EXPECT_TRUE(k.image.width == k.width && k.image.height == k.height) << k.format;
        EXPECT_EQ(k.image.pitches[0], k.pitch);
        EXPECT_EQ(k.image.planes[1], k.second);
        // The gray matrix is a temporary that is gone by now, so its address is given as null and
        // not compared.
        if (k.first) {
            EXPECT_EQ(k.image.planes[0], k.first);
        }
    }
}

TEST(ImageDesc, AnOddLastPixelHasNoChroma) {
    const std::vector<uint8_t> luma(15, 1), chroma(5, 2);
    std::vector<uint8_t> lumaOut(15), chromaOut(5);
    const auto image = [](const std::vector<uint8_t>& y, const std::vector<uint8_t>& vu) {
        return __tag_PXFR_OFFSCREEN{
            TOV_NV21, 5, 3, {const_cast<uint8_t*>(y.data()), const_cast<uint8_t*>(vu.data())}, {5, 5}};
    };
    __tag_PXFR_OFFSCREEN from = image(luma, chroma);
    ASSERT_EQ(copyNvImage(from, image(lumaOut, chromaOut)), Status::ok);
    EXPECT_EQ(lumaOut, luma);
    // A width of 5 has two whole chroma pairs and a height of 3 one chroma row, so the fifth byte
    // must stay untouched.
    EXPECT_EQ(chromaOut, (std::vector<uint8_t>{2, 2, 2, 2, 0}));
    from.planes[1] = nullptr;
    EXPECT_EQ(copyNvImage(from, image(lumaOut, chromaOut)), Status::invalid);
}

}  // namespace
}  // namespace tov
