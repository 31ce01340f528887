/*
 * Builds disc, mask and line kernels and compares them pixel by pixel with what they should look
 * like. Gathering shapes are lists of rectangles around a centre, so draw() turns them into a
 * string of digits first, whereas kernel images are read directly. In both sets the index i stands
 * for a square of 2 * i + 3 pixels.
 */
#include "engine/refocus/kernels.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "mat/image_mat.h"
#include "mat/resize.h"
#include "support/fail.h"

namespace tov {
namespace {

/// How often each pixel of a kernel's square lies in one of its rectangles.
std::string draw(const KernelShapes& shapes, int i) {
    const KernelShape& s = shapes.shapes[i];
    // A radius of 3 gives a side of 7. Rectangle coordinates count from the centre, so (-1, 0)
    // lands at (0 + 3) * 7 - 1 + 3 = 23, and at() throws if a rectangle leaves the square.
    const int side = 2 * s.radius + 1;
    std::string picture(static_cast<size_t>(side * side), '0');
    for (const KernelRect* r = shapes.begin(s); r != shapes.end(s); ++r)
        for (int y = r->top; y < r->bottom; ++y)
            for (int x = r->left; x < r->right; ++x) ++picture.at((y + s.radius) * side + x + s.radius);
    // Only pixels covered once are counted: where rectangles overlap the digit is 2, and the sum
    // falls short of the area.
    EXPECT_EQ(std::count(picture.begin(), picture.end(), '1'), s.area);
    return picture;
}

TEST(Kernels, DiscsAreRound) {
    KernelShapes shapes;
    ASSERT_EQ(buildDiscShapes(shapes, 71), Status::ok);
    ASSERT_EQ(shapes.count(), 35);
    constexpr int kAreas[] = {5, 13, 37, 57, 97, 129, 145, 193};
    for (int i = 0; i < shapes.count(); ++i) {
        const KernelShape& s = shapes.shapes[i];
        EXPECT_EQ(s.radius, i + 1);
        const double circle = 3.14159 * s.radius * s.radius;
        // Small discs are too coarse to compare with a circle: radius 5 has 97 pixels against
        // 78.5. So the first eight areas are exact, and larger ones may be 5 percent off.
        EXPECT_NEAR(s.area, i < 8 ? kAreas[i] : circle, i < 8 ? 0 : 0.05 * circle);
        const std::string disc = draw(shapes, i);
        // Reading the string backwards turns the picture by half a circle.
        EXPECT_EQ(disc, std::string(disc.rbegin(), disc.rend())) << "not symmetric: " << s.radius;
    }
}

/// Two bars of equal width with a gap between them, and a hole in the lower one.
ImageMat twoBars() {
    // 63 is 7 times 9, and the bars and the hole begin and end at multiples of 9. Scaled to 7 by
    // 7, each pixel is entirely set or empty: the hole from column 27 to 35 becomes column 3.
    ImageMat mask;
    matCreate(mask, 63, 63, kU8);
    matSetTo(mask, {});
    for (int y = 0; y < 63; ++y)
        for (int x = 9; x < 54; ++x) mask.row(y)[x] = y < 18 || (y >= 45 && (x < 27 || x >= 36)) ? 255 : 0;
    return mask;
}

TEST(Kernels, MasksKeepTheirGaps) {
    const ImageMat mask = twoBars();
    KernelShapes shapes;
    KernelImages images;
    ASSERT_EQ(buildMaskShapes(shapes, 21, mask.plane()), Status::ok);
    ASSERT_EQ(buildMaskImages(images, 10, mask.plane()), Status::ok);
    EXPECT_EQ(draw(shapes, 2),
              "0111110"
              "0111110"
              "0000000"
              "0000000"
              "0000000"
              "0110110"
              "0110110");
    for (int i = 3; i < 10; ++i) {
        const int side = 2 * i + 3;
        ImageMat scaled;
        matCreate(scaled, side, side, kU8);
        // The images must equal a plain area reduction of the mask, and the shapes the same
        // picture cut at 128.
        ASSERT_EQ(resizeArea8(nullptr, mask.plane(), scaled.plane()), Status::ok);
        std::string expected;
        for (int y = 0; y < side; ++y)
            for (int x = 0; x < side; ++x) {
                EXPECT_EQ(images[i].at(x, y), scaled.row(y)[x]);
                // Single pixels in a row are left out.
                const auto set = [&](int at) { return at >= 0 && at < side && scaled.row(y)[at] > 128; };
                // A set pixel needs a set neighbour to its left or right; one above or below
                // doesn't help.
                expected += set(x) && (set(x - 1) || set(x + 1)) ? '1' : '0';
            }
        EXPECT_EQ(draw(shapes, i), expected) << i;
    }
}

TEST(Kernels, AnEmptyMaskLeavesTheCentre) {
    ImageMat mask;
    matCreate(mask, 9, 9, kU8);
    matSetTo(mask, {});
    KernelShapes shapes;
    // The shape still has an area of 1, not 0.
    ASSERT_EQ(buildMaskShapes(shapes, 5, mask.plane()), Status::ok);
    EXPECT_EQ(draw(shapes, 0), "000010000");
}

TEST(Kernels, LinesRunInTheirDirection) {
    KernelShapes shapes;
    KernelImages images;
    ASSERT_EQ(buildLineShapes(shapes, 5, LineDirection::across), Status::ok);
    // Index 1 is a 5 by 5 square, so a line across is the third group of five digits, and a line
    // down is the third digit in each group.
    EXPECT_EQ(draw(shapes, 1), "0000000000111110000000000");
    ASSERT_EQ(buildLineShapes(shapes, 5, LineDirection::down), Status::ok);
    EXPECT_EQ(draw(shapes, 1), "0010000100001000010000100");
    ASSERT_EQ(buildLineImages(images, 2, LineDirection::down), Status::ok);
    for (int i = 0; i < 5; ++i) {
        EXPECT_EQ(images[1].at(2, i), 255);
        EXPECT_EQ(images[1].at(i, 2), i == 2 ? 255 : 0);
    }
}

TEST(Kernels, ReportMissingMemory) {
    // Built outside the callback, so its own allocation isn't among those that fail.
    const ImageMat mask = twoBars();
    test::failEachAllocation([&] {
        KernelShapes shapes;
        KernelImages images;
        const Status status = buildMaskShapes(shapes, 7, mask.plane());
        return status == Status::ok ? buildMaskImages(images, 3, mask.plane()) : status;
    });
}

}  // namespace
}  // namespace tov
