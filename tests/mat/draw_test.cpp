/*
 * Draws shapes with the value 7 into small zeroed matrices and checks which bytes changed. Discs
 * are compared with the true distance from the centre, while lines and rectangles are checked by
 * counting, so the counts in the second test build on the shapes drawn before.
 */
#include "mat/draw.h"

#include <gtest/gtest.h>

#include <cmath>

#include "mat/matrix.h"

namespace tov {
namespace {

using test::Bytes;
using test::matrix;

int64_t drawn(const ImageMat& m) { return std::count(m.data, m.data + m.rows * m.step, 7); }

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
                // Pixels between radius - 0.5 and radius + 0.5 may go either way. Radius 0 draws
                // nothing, not even the centre.
                if (distance > radius + 0.5 || radius == 0) {
                    EXPECT_FALSE(set) << radius << ": " << x << ", " << y;
                }
                // A disc cut by the image corner must match the same quarter of the uncut one.
                if (x >= 0 && y >= 0) {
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
    // This outline lies wholly outside the image, so the count stays at 8.
    drawRectangle(m, {-5, -5, 100, 100}, {{7}}, false);
    EXPECT_EQ(drawn(m), 8);
    matSetTo(m, {});
    drawLine(m, {9, 2}, {0, 0}, {{7}});
    EXPECT_EQ(drawn(m), 10);
    EXPECT_EQ(m.row(0)[0], 7);
    EXPECT_EQ(m.row(2)[9], 7);
    drawLine(m, {-500, 5}, {700, 5}, {{7}});
    EXPECT_EQ(drawn(m), 20);
    drawLine(m, {-5, -5}, {-1, 20}, {{7}});
    drawLine(m, {4, -300}, {4, 300}, {{7}});
    EXPECT_EQ(drawn(m), 28);  // two of ten were drawn before
}

}  // namespace
}  // namespace tov
