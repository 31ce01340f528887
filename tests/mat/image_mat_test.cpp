/*
 * Exercises matrix headers and the pixel blocks they share: creating, moving, windowing and
 * releasing them, and refusing impossible sizes. Further tests cover scalars turned into elements,
 * border coordinates and copies with a border. Most work on matrices from `filled`, whose
 * consecutive values show which pixels a window or copy picked, while `values` flattens the
 * visible rows for comparison.
 */
#include "mat/image_mat.h"

#include <gtest/gtest.h>

#include <cstring>
#include <utility>
#include <vector>

#include "base/buf.h"
#include "support/fail.h"

namespace tov {
namespace {

// One-channel matrices count up from 1 row by row, so 3 by 4 holds 1 to 12. With more channels `x`
// runs over bytes while a row still adds only `cols`, so values repeat between rows.
ImageMat filled(int rows, int cols, uint32_t type = kU8) {
    ImageMat m;
    matCreate(m, rows, cols, type);
    for (int y = 0; y < rows; ++y) {
        for (int x = 0; x < cols * matElementSize(type); ++x)
            m.row(y)[x] = static_cast<uint8_t>(1 + x + y * cols);
    }
    return m;
}

std::vector<int> values(const ImageMat& m) {
    std::vector<int> all;
    for (int y = 0; y < m.rows; ++y) all.insert(all.end(), m.row(y), m.row(y) + m.cols);
    return all;
}

TEST(ImageMat, HeadersShareABlockUntilItChanges) {
    ImageMat a = filled(3, 4);
    ImageMat b = a;
    uint8_t* const block = a.data;
    matCreate(a, 3, 4, kU8);
    EXPECT_EQ(a.data, block);  // same size and type: same pixels
    // A different type forces a new block. The old one lives on through `b`, which is then its
    // only owner.
    matCreate(a, 3, 4, kS16);
    EXPECT_NE(a.data, block);
    EXPECT_EQ(b.data, block);
    EXPECT_EQ(*b.refCount, 1);

    ImageMat moved = std::move(b);
    EXPECT_EQ(b.data, nullptr);
    EXPECT_EQ(*moved.refCount, 1);
    matWrapRoi(moved, moved, {1, 1, 2, 2});  // a part of itself keeps the block alive
    EXPECT_EQ(values(moved), (std::vector<int>{6, 7, 10, 11}));
    EXPECT_EQ(*moved.refCount, 1);
    // Grows the window one row up and asks for nine columns to the left. Only one exists there, so
    // the growth stops at the matrix's edge.
    matAdjustRoi(moved, 1, 0, 9, 0);
    EXPECT_EQ(values(moved), (std::vector<int>{1, 2, 3, 5, 6, 7, 9, 10, 11}));
}

TEST(ImageMat, RefusesWhatCannotBe) {
    ImageMat m;
    // The first size needs about 39 billion bytes, more than 32 bits can count. The second
    // overflows even 64 bits, at roughly 2^62 elements of 8 bytes.
    for (const auto& [rows, cols] : {std::pair{70000, 70000}, std::pair{2147483647, 2147483647}}) {
        matCreate(m, rows, cols, kF64);
        EXPECT_EQ(m.data, nullptr);
        EXPECT_EQ(m.error, 4);
        // Cleared so that the next failure has to set the error anew.
        m.error = 0;
    }
    {
        const test::FailAllocation fail(1);
        EXPECT_FALSE(matTryCreate(m, 2, 2, kU8));
        EXPECT_EQ(m.error, 4);
    }
    ImageMat whole = filled(3, 4), part;
    // In turn: no width, a right side one past the four columns, a sum of x and width that
    // overflows an int, a negative x, and a bottom side one past the three rows.
    for (const MatRect r :
         {MatRect{0, 0, 0, 1}, {1, 0, 4, 1}, {2, 0, 2147483647, 1}, {-1, 0, 2, 2}, {0, 2, 1, 2}}) {
        matWrapRoi(part, whole, r);
        EXPECT_TRUE(part.empty());
    }
    int32_t numbers[12] = {};
    // A step of 14 holds three 4-byte elements but isn't a multiple of their size, so it is
    // refused. With 16, three rows fill the 48 bytes exactly.
    matWrapData(part, numbers, 3, 3, 14, kS32);
    EXPECT_TRUE(part.empty());
    matWrapData(part, numbers, 3, 3, 16, kS32);
    EXPECT_FALSE(part.empty());
}

TEST(ImageMat, PartsKnowWhereTheyLie) {
    ImageMat whole = filled(5, 7, kU8C2), part, again;
    matWrapRoi(part, whole, {2, 1, 3, 2});
    matAssign(again, part);
    EXPECT_EQ(*whole.refCount, 3);
    MatSize size;
    __tag_point at{};
    matLocateRoi(again, size, at);
    EXPECT_EQ(size, (MatSize{7, 5}));
    EXPECT_TRUE(at.x == 2 && at.y == 1);
    EXPECT_EQ(again.error, 0);
    // Without a step, the distance from the block's start can't be split into row and column.
    again.step = 0;
    matLocateRoi(again, size, at);
    EXPECT_EQ(again.error, 5);
}

TEST(ImageMat, ScalarsBecomeElements) {
    const MatScalar scalar{{-1.7, 300.9, 1e12, 7}};
    uint8_t bytes[3];
    int16_t pair[2];
    float one;
    scalarToRaw(scalar, bytes, kU8C3);
    // Fractions are cut off, then the integer's low byte is kept instead of saturating: -1 gives
    // 255 and 300 gives 300 - 256 = 44.
    EXPECT_TRUE(bytes[0] == 255 && bytes[1] == 44 && bytes[2] == 255);  // the low bits of the largest integer
    scalarToRaw(scalar, pair, kS16C2);
    EXPECT_TRUE(pair[0] == -1 && pair[1] == 300);
    scalarToRaw(scalar, &one, kF32);
    EXPECT_EQ(one, -1.7f);
}

TEST(ImageMat, BorderCoordinates) {
    // The position in `expected` is the border mode. For -7 with length 3, the modes give no pixel
    // (-1), the nearest pixel 0, the mirrored 0, the wrapped 2, and 1 when mirrored without
    // repeating the edge. Length 0 has no pixel in any mode.
    const struct {
        int p, len, expected[5];
    } cases[] = {{-1, 5, {-1, 0, 0, 4, 1}}, {5, 5, {-1, 4, 4, 0, 3}}, {-7, 3, {-1, 0, 0, 2, 1}},
                 {9, 1, {-1, 0, 0, 0, 0}},  {2, 5, {2, 2, 2, 2, 2}},  {1, 0, {-1, -1, -1, -1, -1}}};
    for (const auto& c : cases) {
        for (int mode = 0; mode < 5; ++mode) {
            EXPECT_EQ(borderInterpolate(c.p, c.len, mode), c.expected[mode])
                << c.p << " of " << c.len << ", " << mode;
        }
    }
}

TEST(ImageMat, CopyWithBorder) {
    ImageMat src = filled(2, 3), dst;
    ASSERT_EQ(matCopyMakeBorder(src, dst, 1, 1, 1, 1, kBorderReflect101), Status::ok);
    EXPECT_EQ(values(dst), (std::vector<int>{5, 4, 5, 6, 5, 2, 1, 2, 3, 2, 5, 4, 5, 6, 5, 2, 1, 2, 3, 2}));
    const MatScalar seven{{7}};
    // The margins are top, bottom, left and right, so the sevens form the first row and the last
    // column.
    ASSERT_EQ(matCopyMakeBorder(src, dst, 1, 0, 0, 1, kBorderConstant, &seven), Status::ok);
    EXPECT_EQ(values(dst), (std::vector<int>{7, 7, 7, 7, 1, 2, 3, 7, 4, 5, 6, 7}));

    // In place: the source is the window of the destination that the copy would fill.
    ImageMat large = filled(4, 5), window;
    // The window is 7, 8, 9 and 12, 13, 14. The result again measures 4 by 5, so the block is kept
    // and the source pixels already lie where they belong.
    matWrapRoi(window, large, {1, 1, 3, 2});
    const uint8_t* const block = large.data;
    ASSERT_EQ(matCopyMakeBorder(window, large, 1, 1, 1, 1, kBorderReplicate), Status::ok);
    EXPECT_EQ(large.data, block);
    EXPECT_EQ(values(large),
              (std::vector<int>{7, 7, 8, 9, 9, 7, 7, 8, 9, 9, 12, 12, 13, 14, 14, 12, 12, 13, 14, 14}));
    EXPECT_EQ(matCopyMakeBorder(src, dst, -1, 0, 0, 0, kBorderReflect), Status::invalid);
}

TEST(ImageMat, SetToFillsTheWindowOnly) {
    for (const double value : {0.0, 9.0}) {
        ImageMat whole = filled(3, 4), part;
        matWrapRoi(part, whole, {1, 1, 2, 2});
        matSetTo(part, {{value}});
        const int v = static_cast<int>(value);
        EXPECT_EQ(values(whole), (std::vector<int>{1, 2, 3, 4, 5, v, v, 8, 9, v, v, 12}));
    }
    ImageMat pairs = filled(2, 2, kS16C2);
    // Two channels use just the first two numbers, cut toward zero: 1.9 becomes 1 and -2.5 becomes
    // -2.
    matSetTo(pairs, {{1.9, -2.5, 9, 9}});
    EXPECT_EQ(pairs.row<int16_t>(1)[2], 1);
    EXPECT_EQ(pairs.row<int16_t>(1)[3], -2);
}

TEST(ImageMat, GoesBackToWhereItCameFrom) {
    std::vector<char> block(10000);
    const PlatMemHandle manager = PlatMemMgrCreate(block.data(), std::ssize(block));
    ImageMat mat;
    {
        const WorkMemory ours(manager);
        ASSERT_TRUE(matTryCreate(mat, 80, 101, kU8));
        ImageMat second;
        // One matrix takes 80 * 101 = 8080 of the 10000 bytes, so a second can't fit.
        EXPECT_FALSE(matTryCreate(second, 80, 101, kU8));
        EXPECT_EQ(second.error, 4);
    }
    // The release comes after `ours` has ended, yet the memory must return to the manager it came
    // from. The allocation that follows fits only if it did, and the manager has to outlive both.
    matRelease(mat);
    EXPECT_TRUE(Buf<char>::alloc(80 * 101, manager));
    PlatMemMgrDestroy(manager);
}

}  // namespace
}  // namespace tov
