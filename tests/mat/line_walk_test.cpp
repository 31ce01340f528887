/*
 * Checks how lines are clipped to an image and walked pixel by pixel, turning the iterator's byte
 * offsets back into coordinates. A raw line drawn partly outside confirms that just the clipped
 * part is written.
 */
#include "mat/line_walk.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <vector>

#include "mat/draw.h"

namespace tov {
namespace {

TEST(LineWalk, ClipsToTheImage) {
    __tag_point a{-5, 5}, b{15, 5};
    EXPECT_TRUE(clipLine({10, 10}, a, b));
    EXPECT_EQ(a.x, 0);
    EXPECT_EQ(b.x, 9);
    a = {-5, -5}, b = {-1, 20};
    EXPECT_FALSE(clipLine({10, 10}, a, b));
}

// Every pixel lies within half a pixel of the true line, and both ends are reached.
TEST(LineWalk, StaysOnTheLineInEveryDirection) {
    ImageMat mat;
    matCreate(mat, 23, 31, kS16);
    for (const __tag_point to :
         {__tag_point{30, 11}, {0, 11}, {15, 0}, {15, 22}, {20, 22}, {3, 1}, {15, 11}}) {
        __tag_point from{15, 11}, end = to;
        LineIterator it;
        lineIteratorInit(it, mat, from, end);
        const int dx = to.x - 15, dy = to.y - 11, longest = std::max(std::abs(dx), std::abs(dy));
        ASSERT_EQ(it.count, longest + 1);
        int last = -1;
        for (int i = 0; i < it.count; ++i, it.next()) {
            const ptrdiff_t offset = it.ptr - it.ptr0;
            // A kS16 element has two bytes, so the offset within a row is halved to get the
            // column.
            const int x = static_cast<int>(offset % mat.step / 2), y = static_cast<int>(offset / mat.step);
            // The cross product divided by the longer extent is the error along the shorter axis.
            // Doubling it avoids fractions.
            EXPECT_LE(2 * std::abs((x - 15) * dy - (y - 11) * dx), std::max(longest, 1));
            // Columns never decrease, so a line towards the left is walked from its far end.
            EXPECT_GE(x, last);
            last = x;
        }
        EXPECT_EQ(last, std::max(15, to.x));
    }
}

TEST(LineWalk, NothingToWalkOutside) {
    ImageMat mat;
    matCreate(mat, 5, 5, kU8C3);
    matSetTo(mat, {});
    __tag_point a{7, 0}, b{9, 4};
    LineIterator it;
    lineIteratorInit(it, mat, a, b);
    EXPECT_EQ(it.count, 0);
    EXPECT_EQ(it.ptr, nullptr);

    const uint8_t colour[] = {1, 2, 3};
    // Only the pixel at column 0 is inside, which makes three changed bytes.
    drawLineRaw(mat, {-3, 2}, {0, 2}, colour);
    int changed = 0;
    for (int i = 0; i < 75; ++i) changed += mat.data[i] != 0;
    EXPECT_EQ(changed, 3);
    EXPECT_EQ(mat.row(2)[2], 3);
}

}  // namespace
}  // namespace tov
