/*
 * Compares the guided filter with a direct version that sums over whole windows. plainLine fits
 * one line, input = a * guide + b, to the window around each pixel; the test then averages the
 * lines of all windows that cover a pixel and applies the mean to the guide there. Both entry
 * points are held to this, one giving the filtered picture and the other the averaged lines
 * themselves. Scales and truncation are part of what is compared.
 */
#include "hdr/frames/guided_lines.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "base/numeric.h"
#include "support/pools.h"

namespace tov {
namespace {

// Fixed point: a in 1/1024 and b in 1/16.
struct Line {
    int a, b;
};

/// Looks at every pixel of the window.
template <class Visit>
void visitWindow(const ImageMat& like, int x, int y, int radius, Visit visit) {
    // The border mirrors without repeating the edge pixel, so column -1 reads column 1. Thus each
    // window has the same number of visits, and one divisor fits them all.
    for (int j = -radius; j <= radius; ++j) {
        for (int i = -radius; i <= radius; ++i) {
            visit(borderInterpolate(x + i, like.cols, kBorderReflect101),
                  borderInterpolate(y + j, like.rows, kBorderReflect101));
        }
    }
}

Line plainLine(const ImageMat& guide, const ImageMat& input, int x, int y, GuidedWindow w) {
    const int count = (2 * w.radius + 1) * (2 * w.radius + 1);
    int p = 0, g = 0, gp = 0, gg = 0;
    visitWindow(guide, x, y, w.radius, [&](int i, int j) {
        const int in = input.row(j)[i], by = guide.row(j)[i];
        p += in;
        g += by;
        gp += in * by;
        gg += by * by;
    });
    // A window that is all 0 or all 255 gets a level line whatever the guide holds. Full white
    // gives exactly 16 * 255 = 4080, which floating point and truncation could otherwise turn into
    // 4079.
    if (p == 0 || p == 255 * count) return {0, 16 * p / count};
    const double share = 1.0 / count, meanP = p * share, meanG = g * share;
    // Covariance over variance; eps keeps the divisor above zero where the guide is flat and pulls
    // the slope towards 0.
    const double a = (gp * share - meanG * meanP) / (w.eps + (gg * share - meanG * meanG));
    const double b = meanP - a * meanG;
    return {static_cast<int>(std::clamp(a, -32.0, 32.0) * 1024),
            static_cast<int>(std::clamp(b, -4096.0, 4096.0) * 16)};
}

TEST(GuidedLines, FitEveryWindow) {
    test::Pool pool;
    constexpr int kCols = 37, kRows = 29;
    constexpr GuidedWindow kWindow = {3, 2.0};
    ImageMat guide, input, filtered, slope, offset;
    matCreate(guide, kRows, kCols, kU8);
    matCreate(input, kRows, kCols, kU8);
    std::mt19937 random(1);
    for (int y = 0; y < kRows; ++y) {
        for (int x = 0; x < kCols; ++x) {
            // On the left the guide only takes values 60 to 62, so its variance is at most 1,
            // below the eps of 2.
            guide.row(y)[x] = static_cast<uint8_t>(x < 20 ? 60 + random() % 3 : random());
            // A mask: empty on the left, full on the right.
            input.row(y)[x] = static_cast<uint8_t>(x < 10 ? 0 : x > 28 ? 255 : random());
        }
    }
    std::vector<Line> lines;
    for (int y = 0; y < kRows; ++y)
        for (int x = 0; x < kCols; ++x) lines.push_back(plainLine(guide, input, x, y, kWindow));

    ASSERT_EQ(GuidedFilter1D_HH(pool, guide, input, kWindow, filtered), Status::ok);
    ASSERT_EQ(GuidedFilter1D_AB_HH(nullptr, guide, input, kWindow, slope, offset), Status::ok);
    for (int y = 0; y < kRows; ++y) {
        for (int x = 0; x < kCols; ++x) {
            int a = 0, b = 0;
            visitWindow(guide, x, y, kWindow.radius, [&](int i, int j) {
                a += lines[static_cast<size_t>(j * kCols + i)].a;
                b += lines[static_cast<size_t>(j * kCols + i)].b;
            });
            a /= 49;
            b /= 49;
            // b * 64 brings 1/16 to the 1/1024 of a. With a = 512, b = 800 and a guide of 100:
            // (51200 + 51200) >> 10 = 100.
            ASSERT_EQ(filtered.row(y)[x], clampU8((a * guide.row(y)[x] + b * 64) >> 10)) << x << ", " << y;
            ASSERT_EQ(slope.row<int16_t>(y)[x], a);
            // The stored offset is in 1/8, half as fine as b: 4080 becomes 2040.
            ASSERT_EQ(offset.row<int16_t>(y)[x], b >> 1);
        }
    }
    // Comes last because it overwrites the input.
    ASSERT_EQ(GuidedFilter1D_HH(pool, guide, input, kWindow, input), Status::ok);
    EXPECT_TRUE(std::equal(input.data, input.data + input.total(), filtered.data)) << "in place";
    // Windows that reach column 0 end by column 6, inside the empty part, so no grey may leak in;
    // the full side is alike.
    EXPECT_EQ(filtered.row(10)[0], 0);
    EXPECT_EQ(filtered.row(10)[kCols - 1], 255);
}

}  // namespace
}  // namespace tov
