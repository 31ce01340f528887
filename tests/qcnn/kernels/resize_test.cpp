/*
 * Resizes small pictures whose results can be worked out by hand, as bytes with interleaved
 * channels and as planes of floats. A helper runs the vector form for bytes and returns the new
 * picture, which the tests compare with exact values or with properties such as constancy and
 * rising order. The last test covers the refusals of the portable form.
 */
#include "qcnn/kernels/resize.h"

#include "support/fail.h"
#include "test_map.h"

namespace tov {
namespace {

using Bytes = std::vector<uint8_t>;

Bytes resized(const Bytes& in, int channels, int width, int height, int newWidth, int newHeight) {
    Bytes out(static_cast<size_t>(channels * newWidth * newHeight), 77);
    // EXPECT, because ASSERT can't be used in a function that returns a value. The 77 above shows
    // up where the kernel writes nothing.
    EXPECT_EQ(qcResizeU8_neon_Sgl(in.data(), channels, width, height, out.data(), newWidth, newHeight), 0u);
    return out;
}

TEST(Resize, WeighsNeighboursInSteps) {
    // Halving the width puts the new pixels midway between old ones: (0 + 100) / 2 = 50, and (200
    // + 255) / 2 = 227.5, rounded to 228.
    EXPECT_EQ(resized({0, 100, 200, 255, 0, 100, 200, 255}, 1, 4, 2, 2, 2), Bytes({50, 228, 50, 228}));
    // The first column and row of an enlargement are extrapolated.
    EXPECT_EQ(resized({240, 200, 120, 100}, 1, 2, 2, 4, 4)[0], 255);
    EXPECT_EQ(resized({9, 7}, 1, 1, 2, 3, 2), Bytes({9, 9, 9, 7, 7, 7}));
}

TEST(Resize, KeepsConstantsRampsAndEqualSizes) {
    for (const int channels : {1, 3, 4}) {
        const Bytes constant(static_cast<size_t>(channels * 35), 131);
        for (const int size : {1, 2, 6, 40}) {
            EXPECT_EQ(resized(constant, channels, 7, 5, size, size + 1),
                      Bytes(static_cast<size_t>(channels * size * (size + 1)), 131));
        }
        Bytes ramp;
        // Columns run from 0 to 180 in steps of 30, the same in each row and channel.
        for (int i = 0; i < 35 * channels; ++i) ramp.push_back(static_cast<uint8_t>(i / channels % 7 * 30));
        EXPECT_EQ(resized(ramp, channels, 7, 5, 7, 5), ramp);
        const Bytes wide = resized(ramp, channels, 7, 5, 23, 9);
        for (size_t i = static_cast<size_t>(channels); i < wide.size(); ++i) {
            // The first pixel of a row follows the last of the row above in memory, so it has no
            // left neighbour to compare with.
            if (i / static_cast<size_t>(channels) % 23 != 0) {
                ASSERT_GE(wide[i], wide[i - static_cast<size_t>(channels)]);
            }
        }
    }
}

TEST(Resize, FloatsFollowTheSameRule) {
    test::Map in(1, 2, 4, {0, 100, 200, 255, 0, 100, 200, 255}), out(1, 2, 2);
    // Height comes before width here, unlike in the byte form. The 227.5 stays unrounded.
    ASSERT_EQ(qcResize3D_c_Sgl(in->pfImgData, 1, 2, 4, out->pfImgData, 2, 2), 0u);
    EXPECT_EQ(out.values(), std::vector<float>({50, 227.5f, 50, 227.5f}));
    // The same eight floats now serve as two planes of 2 x 2, each with the mean 555 / 4 = 138.75.
    ASSERT_EQ(qcResize3D_neon_Sgl(in->pfImgData, 2, 2, 2, out->pfImgData, 1, 1), 0u);
    EXPECT_EQ(out->pfImgData[0], 113.75f + 25);
    EXPECT_EQ(out->pfImgData[1], out->pfImgData[0]);
}

TEST(Resize, Refusals) {
    uint8_t pixel[4] = {};
    EXPECT_EQ(qcResizeU8_c_Sgl(nullptr, 1, 1, 1, pixel, 1, 1), 610u);
    EXPECT_EQ(qcResizeU8_c_Sgl(pixel, 2, 1, 1, pixel, 1, 1), 612u);
    // Stays in force until the end of the test, so it comes last. Even a one-pixel resize needs
    // memory and reports 611 without it.
    const test::FailAllocation fail(1);
    EXPECT_EQ(qcResizeU8_c_Sgl(pixel, 1, 1, 1, pixel, 1, 1), 611u);
}

}  // namespace
}  // namespace tov
