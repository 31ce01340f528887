/*
 * Compares the Gaussian filters, the pyramid step and the 5 x 5 convolutions with reference values
 * worked out pixel by pixel or by hand. The 7 x 7 filters are held to a real-valued curve within
 * kTolerance on noise, while the pyramid and convolution results must match to the integer.
 */
#include <array>
#include <cmath>
#include <numeric>
#include <random>

#include "support/guarded_plane.h"
#include "tovalin/toolkit/filter.h"

namespace tov {
namespace {

/// exp(-d^2 / 2 sigma^2), scaled to a sum of 1 over seven taps.
double gauss(int d) {
    // The divisor is 2 sigma^2 with sigma = 7/6. Dividing by the sum of the seven raw values makes
    // the weights about 0.343, 0.237, 0.079 and 0.013 for distances 0 to 3.
    const auto raw = [](int i) { return std::exp(-i * i / (2 * 7.0 / 6 * 7 / 6)); };
    return raw(d) / (raw(0) + 2 * (raw(1) + raw(2) + raw(3)));
}

template <class T>
std::vector<T> noise(size_t count) {
    std::mt19937 random(3);
    std::vector<T> values(count);
    // Floats get whole numbers from 0 to 65535 too, so one tolerance fits both sample types.
    for (T& v : values) v = static_cast<T>(random() & 0xFFFF);
    return values;
}

/// The filters' weights stray from the real curve by 12 / 65536 in sum for each pass, so that values up to
/// 65535 may differ by that much. A misplaced weight costs hundreds.
constexpr double kTolerance = 24;

/// Both forms of the 7 x 7 filter, for both sample types, come close to the real Gaussian; their borders
/// differ.
template <class T>
void expectGaussian(int32_t (*separable)(const T*, T*, T*, int32_t, int32_t),
                    int32_t (*direct)(const T*, T*, int32_t, int32_t)) {
    constexpr int width = 23, height = 15;
    const std::vector<T> src = noise<T>(width * height);
    // The separable filter reads and writes twice, so it must work in place. As once starts with
    // zeros, its border has to come from the direct filter.
    std::vector<T> twice = src, once(src.size()), tmp(src.size());
    ASSERT_EQ(separable(twice.data(), twice.data(), tmp.data(), width, height), 0);
    ASSERT_EQ(direct(src.data(), once.data(), width, height), 0);
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            const auto at = static_cast<size_t>(y * width + x);
            // The separable filter smooths in a direction only where all seven taps fit: at x = 1,
            // y = 7 it smooths down the column alone, and a corner keeps its value. The direct
            // filter copies its whole border.
            const bool rows = y >= 3 && y < height - 3, columns = x >= 3 && x < width - 3;
            double expected = 0;
            for (int j = rows ? -3 : 0; j <= (rows ? 3 : 0); ++j) {
                for (int i = columns ? -3 : 0; i <= (columns ? 3 : 0); ++i) {
                    expected += (rows ? gauss(j) : 1) * (columns ? gauss(i) : 1) *
                                static_cast<double>(src[static_cast<size_t>((y + j) * width + x + i)]);
                }
            }
            ASSERT_NEAR(static_cast<double>(twice[at]), expected, kTolerance) << x << ", " << y;
            if (rows && columns) {
                ASSERT_NEAR(static_cast<double>(once[at]), expected, kTolerance) << x << ", " << y;
            } else {
                ASSERT_EQ(once[at], src[at]) << x << ", " << y;
            }
        }
    }
    EXPECT_EQ(direct(src.data(), once.data(), 5, height), -2);
}

TEST(Gaussian7x7, SmoothsFloatsAndIntegers) {
    expectGaussian<float>(qcvFilterGaussian7x7f32, qcvFilterGaussian7x7f32_2D);
    expectGaussian<uint16_t>(qcvFilterGaussian7x7u16, qcvFilterGaussian7x7u16_2D);
}

TEST(Gaussian7x7, KeepsExtremeIntegers) {
    for (const uint16_t value : {1, 65535}) {
        // A flat picture must stay flat: integer weights that add up to less than one could show
        // at 65535, and cutting instead of rounding could turn 1 into 0.
        const std::vector<uint16_t> src(8 * 8, value);
        std::vector<uint16_t> dst(64), tmp(64);
        ASSERT_EQ(qcvFilterGaussian7x7u16(src.data(), dst.data(), tmp.data(), 8, 8), 0);
        EXPECT_EQ(dst, src);
        ASSERT_EQ(qcvFilterGaussian7x7u16_2D(src.data(), dst.data(), 8, 8), 0);
        EXPECT_EQ(dst, src);
    }
}

TEST(PyramidDown, SmoothsBothWaysAtEverySecondPixel) {
    for (const test::Size s : {test::Size{5, 5}, {6, 6}, {7, 7}, {41, 22}}) {
        const int width = (s.width + 1) / 2, height = (s.height + 1) / 2;
        test::GuardedPlane<uint8_t> src(s.width, s.height, 1), dst(width, height, 2);
        const auto pitch = src.plane().pitch;
        std::vector<uint8_t> scratch(static_cast<size_t>(4 * pitch + width));
        ASSERT_EQ(qcvPyrDownGauss5x5u8c1(scratch.data(), src.plane().data, s.width, s.height,
                                         static_cast<int32_t>(pitch), dst.plane().data,
                                         static_cast<int32_t>(dst.plane().pitch)),
                  0);
        // Weights of the five samples around sample 2i: the ends gather what would lie outside.
        const auto weights = [](int i, int count, bool mirrored) -> std::array<int, 5> {
            // Rows before the first are mirrored (4 + 4 = 8, 1 + 1 = 2), columns before it repeat
            // the edge (1 + 4 + 6 = 11). The weights add up to 16 either way.
            if (i == 0)
                return mirrored ? std::array<int, 5>{0, 0, 6, 8, 2} : std::array<int, 5>{0, 0, 11, 4, 1};
            // The far end repeats its sample in both directions. At width 6 that sample is column
            // 4, so column 5 has no weight at all.
            if (i == count - 1) return {1, 4, 11, 0, 0};
            return {1, 4, 6, 4, 1};
        };
        const auto sum = [](const std::array<int, 5>& w, auto sample) {
            int total = 8;
            for (int k = 0; k < 5; ++k) {
                const int weight = w[static_cast<size_t>(k)];
                // Samples of weight zero are skipped, as they can lie outside the plane.
                if (weight) total += weight * sample(k - 2);
            }
            return total >> 4;
        };
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                // Each row is rounded to a whole number before the column is summed; rounding once
                // at the end could give another result.
                const int expected = sum(weights(y, height, true), [&](int j) {
                    return sum(weights(x, width, false),
                               [&](int i) { return int{src.plane().at(2 * x + i, 2 * y + j)}; });
                });
                ASSERT_EQ(dst.plane().at(x, y), expected)
                    << s.width << " x " << s.height << ", at " << x << ", " << y;
            }
        }
    }
}

TEST(Convolve5x5, AddsTheFlooredSum) {
    std::vector<int32_t> src(14 * 14), dst(100, 7), kernel(25);
    std::iota(src.begin(), src.end(), -50);
    // 1024 stands for one, at row 1, column 2 of the kernel. Output 23 is row 2, column 3, so it
    // takes source row 3, column 5, which holds -3; two calls add that to 7 twice and leave 1.
    kernel[7] = 1024;
    ASSERT_EQ(qcvConv_14_5_i32(src.data(), dst.data(), kernel.data()), 0);
    ASSERT_EQ(qcvConv_14_5_i32(src.data(), dst.data(), kernel.data()), 0);
    EXPECT_EQ(dst[23], 7 + 2 * src[3 * 14 + 5]);

    std::vector<int32_t> large(32 * 32, -1), sums(28 * 28);
    kernel.assign(25, 0);
    kernel[24] = 1;  // a sum of -1 is floored
    ASSERT_EQ(qcvConv_32_5_i32(large.data(), sums.data(), kernel.data()), 0);
    EXPECT_EQ(sums, std::vector<int32_t>(28 * 28, -1));
    // Each sum is now 1000, which floors to 0, so the -1 of the call before stays.
    for (int32_t& k : kernel) k = -40;  // 25 taps of 40 stay below 1024
    ASSERT_EQ(qcvConv_32_5_i32(large.data(), sums.data(), kernel.data()), 0);
    EXPECT_EQ(sums, std::vector<int32_t>(28 * 28, -1));
    EXPECT_EQ(qcvConv_32_5_i32(large.data(), sums.data(), nullptr), -1);
}

}  // namespace
}  // namespace tov
