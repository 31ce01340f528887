/*
 * Holds the pooling kernels to a slow reference that computes one output value at a time. One
 * helper builds the parameters, another reads the input map by them, and the main test compares
 * the portable and the vector form with that result. The other tests use small maps with
 * written-out results: sizes that don't fit, pooling of whole maps, and unpooling, which puts
 * values back where the maxima were.
 */
#include "qcnn/kernels/pooling.h"

#include <algorithm>
#include <numeric>

#include "test_map.h"

namespace tov {
namespace {

using test::Map;
using Floats = std::vector<float>;

// These values go into enFramework and decide how many windows a map has. For 8 pixels with
// windows of 3 in steps of 2, kFloor gives 3 and kCeiling gives 4. With kValidOrSame the size of
// the output map selects either count.
enum Framework { kFloor = 17, kCeiling = 170, kValidOrSame = 187 };

// Kernel and stride are square, and without a `pad` argument all padding fields are zero.
QCNNPOOLPARAM windows(int kernel, int stride, int method, int framework, QCNNPAD pad = {}) {
    QCNNPOOLPARAM p = {};
    p.iKernelWth = p.iKernelHgt = kernel;
    p.iStrideWth = p.iStrideHgt = stride;
    p.enPoolMethod = method;
    p.enFramework = framework;
    p.stPoolPad = pad;
    return p;
}

/// Pixels outside repeat the edge, or have `outside`.
float plain(Map& in, const QCNNPOOLPARAM& p, int c, int y, int x) {
    // Only a term of 1 with a type other than 1 uses fPadValue; other combinations repeat the
    // edge.
    const bool repeats = p.stPoolPad.enPadTerm != 1 || p.stPoolPad.enPadType == 1;
    float most = -1e9f, sum = 0;
    for (int i = 0; i < p.iKernelHgt * p.iKernelWth; ++i) {
        // Counts through the window row by row. With a 3 x 3 kernel, stride 2 and no padding, i =
        // 4 of output (1, 1) is row 2 + 1 = 3 and column 2 + 1 = 3.
        const int row = y * p.iStrideHgt + i / p.iKernelWth - p.stPoolPad.iPadTop;
        const int column = x * p.iStrideWth + i % p.iKernelWth - p.stPoolPad.iPadLeft;
        // A position that clamping changes lies outside. In the case of 8 pixels to 4, the last
        // window covers 6 to 8, and 8 becomes 7.
        const int nearRow = std::clamp(row, 0, in->iImgHgt - 1),
                  nearColumn = std::clamp(column, 0, in->iImgWth - 1);
        const bool inside = row == nearRow && column == nearColumn;
        const float v = inside || repeats ? in.at(c, nearRow, nearColumn) : p.stPoolPad.fPadValue;
        most = std::max(most, v);
        sum += v;
    }
    // Averages divide by the full kernel area, so pixels outside count as well.
    return p.enPoolMethod == 0 ? most : sum / static_cast<float>(p.iKernelHgt * p.iKernelWth);
}

TEST(Pooling, EqualsPlainWindowsInEveryFramework) {
    struct Case {
        int size, out;
        QCNNPOOLPARAM p;
    };
    const QCNNPAD one{1, 1, 1, 1, 0, 1, -7};
    for (const int method : {0, 1}) {
        // The sizes cover windows that overhang the end (8 to 4, 7 to 4), windows that leave
        // pixels unused (17 to 4, 17 to 5) and padding that keeps the size at 9.
        for (const Case& c : {Case{8, 4, windows(3, 2, method, kCeiling)},
                              {8, 3, windows(3, 2, method, kFloor)},
                              {7, 3, windows(2, 2, method, kValidOrSame)},
                              {7, 4, windows(2, 2, method, kValidOrSame)},
                              {9, 9, windows(3, 1, method, kCeiling, one)},
                              {9, 5, windows(5, 1, method, kFloor)},
                              {17, 4, windows(4, 4, method, kFloor)},
                              {17, 5, windows(3, 3, method, kValidOrSame)}}) {
            Map in(2, c.size, c.size), out(2, c.out, c.out, 2);
            for (const auto form : {qcPooling_c_Sgl, qcPooling_neon_Sgl}) {
                ASSERT_EQ(form(in, &c.p, out), 0u) << c.size << " to " << c.out;
                for (int i = 0; i < 2 * c.out * c.out; ++i) {
                    // For an output of 4 x 4, i = 21 is channel 1, row 1, column 1.
                    const int y = i / c.out % c.out, x = i % c.out, channel = i / (c.out * c.out);
                    // Averages of the vector form multiply by 0.11111: up to 63 times 1.2e-6.
                    ASSERT_NEAR(out.at(channel, y, x), plain(in, c.p, channel, y, x), 8e-5f)
                        << c.size << " to " << c.out << " at " << x << ", " << y;
                }
            }
        }
    }
}

TEST(Pooling, SizesAndParametersThatDontFit) {
    Map in(1, 7, 7), five(1, 5, 5), three(1, 3, 3), channels(2, 3, 3);
    // Both forms must refuse with the same word and leave the output, gaps included, as it was.
    // The checks inside are EXPECT because ASSERT can't be used in a function that returns a
    // value.
    const auto word = [&](const QCNNPOOLPARAM& p, Map& out) {
        const Floats before = out.floats();
        const uint32_t portable = qcPooling_c_Sgl(in, &p, out);
        EXPECT_EQ(qcPooling_neon_Sgl(in, &p, out), portable);
        EXPECT_EQ(out.floats(), before);
        return portable;
    };
    // Seven pixels in steps of 2 give 3 or 4 windows, so 5 fits neither way of rounding.
    EXPECT_EQ(word(windows(2, 2, 0, kValidOrSame), five), 36u);
    EXPECT_EQ(word(windows(2, 2, 0, kFloor), five), 36u);
    // From here the size of 3 would fit, and one other thing is wrong each time: the framework,
    // the method, the channels, the stride or a padding field.
    EXPECT_EQ(word(windows(2, 2, 0, 42), three), 36u);
    EXPECT_EQ(word(windows(2, 2, 2, kFloor), three), 36u);
    EXPECT_EQ(word(windows(2, 2, 0, kFloor), channels), 36u);
    EXPECT_EQ(word(windows(2, 0, 0, kFloor), three), 36u);
    EXPECT_EQ(word(windows(2, 2, 0, kFloor, {0, 0, 0, 0, 0, 1, 0}), three), 36u);
    // Last, since the map is unusable afterwards. The comparison in `word` still works, as it
    // reads the map's own buffer and not this pointer.
    three->pfImgData = nullptr;
    EXPECT_EQ(word(windows(2, 2, 0, kFloor), three), 35u);
}

TEST(Pooling, WindowsOfAMapWithItsBorder) {
    Map in(1, 3, 5, {1, 5, 2, 0, 0, 3, 4, 9, 1, 1, 0, 0, 7, 8, 2}), out(1, 2, 4);
    const QCNNPOOLPARAM p = windows(2, 1, 0, kFloor);
    ASSERT_EQ(qcPoolCommon_Sgl(in, &p, out), 0u);
    // Each value is the maximum of a 2 x 2 window moved by one pixel: the first is that of 1, 5,
    // 3, 4 and the last that of 1, 1, 8, 2.
    EXPECT_EQ(out.values(), Floats({5, 9, 9, 1, 4, 9, 9, 8}));
}

TEST(Pooling, WholeMaps) {
    Map in(2, 2, 2, {1, 2, 3, 4, -3, -5, -4, -4}), out(2, 1, 1, 2);
    Floats vector(2);
    const QCNNVECT view{2, vector.data()}, shorter{1, vector.data()};
    // The kernel and stride of 1 have no influence here; the whole plane is one window, so 1, 2,
    // 3, 4 average to 2.5.
    QCNNPOOLPARAM p = windows(1, 1, 1, kFloor);
    ASSERT_EQ(qcGolbalPoolingImg_neon_Sgl(in, &p, out), 0u);
    EXPECT_EQ(out.values(), Floats({2.5f, -4}));
    p.enPoolMethod = 0;
    ASSERT_EQ(qcGolbalPoolingVec_c_Sgl(in, &p, &view), 0u);
    // The second maximum is negative, which a search starting from zero would miss.
    EXPECT_EQ(vector, Floats({4, -3}));
    Map large(2, 5, 7);
    ASSERT_EQ(qcGolbalPoolingVec_neon_Sgl(large, &p, &view), 0u);
    EXPECT_EQ(vector[1], *std::max_element(planeOf(*large, 1), planeOf(*large, 1) + 35));
    p.enPoolMethod = 1;
    ASSERT_EQ(qcGolbalPoolingVec_neon_Sgl(large, &p, &view), 0u);
    EXPECT_NEAR(vector[1], std::accumulate(planeOf(*large, 1), planeOf(*large, 1) + 35, 0.0) / 35, 1e-6);
    // The size stays 2, so the buffer stays where `view` points. An unknown method reports success
    // but must leave these values.
    vector = {4, -3};
    p.enPoolMethod = 2;
    EXPECT_EQ(qcGolbalPoolingVec_neon_Sgl(in, &p, &view), 0u);
    EXPECT_EQ(vector, Floats({4, -3}));
    EXPECT_EQ(qcGolbalPoolingVec_neon_Sgl(in, &p, &shorter), 36u);
}

TEST(Unpooling, ValuesReturnToTheirMaxima) {
    Map source(1, 4, 4, {1, 9, 2, 2, 0, 0, 2, 2, 5, 6, 0, 0, 7, 7, 0, 3}), pooled(1, 2, 2, {10, 20, 30, 40}),
        out(1, 4, 4);
    QCNNPOOLPARAM p = windows(2, 2, 0, kFloor);
    ASSERT_EQ(qcUnpooling_c(pooled, source, &p, nullptr, out), 0u);
    // Each pooled value lands on the maximum of its window, and equal maxima go to the first in
    // row order: 20 to the first of four twos, 30 to the left 7.
    EXPECT_EQ(out.values(), Floats({0, 10, 20, 0, 0, 0, 0, 0, 0, 0, 0, 0, 30, 0, 0, 40}));
    // More windows than the map has room for.
    Map tooMany(1, 4, 4);
    EXPECT_EQ(qcUnpooling_c(tooMany, source, &p, nullptr, out), 0u);
    // Window 65537 lies 2^32 pixels away.
    Map far(1, 1, 65538);
    far->pfImgData[0] = 10;
    // Window 65537 then starts at column 65537 * 65535 = 4294967295, which 32 bits would hold as
    // -1. Window 0 still covers the 9 at index 1 and puts its 10 there.
    p.iStrideWth = p.iKernelWth = 65535;
    ASSERT_EQ(qcUnpooling_c(far, source, &p, nullptr, out), 0u);
    EXPECT_EQ(out.values()[1], 10);
    p = windows(2, 2, 0, kFloor);
    p.enPoolMethod = 1;
    EXPECT_EQ(qcUnpooling_c(pooled, source, &p, nullptr, out), 36u);
    p.iStrideWth = 3;
    EXPECT_EQ(qcUnpooling_c(pooled, source, &p, nullptr, out), 36u);
}

}  // namespace
}  // namespace tov
