/*
 * Checks the convolution over volumes, class 443, against a plain sum over the window written out
 * in the test. setUp() fixes the geometry for both tests, and fold() maps a coordinate in the
 * padding back into the input for the reference sum. The dims are given as n, c, h, w, d, while
 * the values run with depth outside the rows.
 */
#include <algorithm>

#include "one_operator.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::noise;
using test::OneOperator;

constexpr Dims kIn{1, 2, 5, 6, 4};
constexpr int kKernel = 3, kOut = 2;

// Expects z to lie at most one step outside, as the padding here does. For n = 4, mode 1 mirrors
// without repeating the edge, so -1 becomes 1 and 4 becomes 2; mode 2 repeats it, giving 0 and 3.
// In mode 0 the -1 means the pad value.
int fold(uint32_t mode, int z, int n) {
    if (z >= 0 && z < n) return z;
    if (mode == 0) return -1;
    return mode == 1 ? (z < 0 ? -z : 2 * n - 2 - z) : (z < 0 ? -z - 1 : 2 * n - 1 - z);
}

/// 3 x 3 x 3 windows, 2 apart along the depth, one pixel of padding.
void setUp(Conv3dOp& op, uint32_t mode) {
    op.group = 1;
    op.num_output = kOut;
    op.kernel_d = op.kernel_h = op.kernel_w = kKernel;
    // A depth of 4 with padding becomes (4 + 2 - 3) / 2 + 1 = 2; height and width keep their size.
    op.stride_d = 2;
    op.stride_h = op.stride_w = op.dilation_d = op.dilation_h = op.dilation_w = 1;
    op.pad_front = op.pad_top = op.pad_left = op.pad_back = op.pad_bottom = op.pad_right = 1;
    op.pad_mode = mode;
    op.pad_value = 3;
    op.bias_term = 1;
}

TEST(Conv3d, AddsUpTheWindowsAfterTheBias) {
    for (const uint32_t mode : {0u, 1u, 2u}) {
        const Dims taps{kOut, kIn.c, kKernel, kKernel, kKernel}, out{1, kOut, 5, 6, 2};
        const auto in = noise<float>(kIn.count(), -1, 1), weights = noise<float>(taps.count(), -1, 1, 2);
        OneOperator<Conv3dOp> net;
        setUp(net.op, mode);
        net.input(kIn, in);
        net.constant(taps, weights);
        net.constant<float>({1, kOut}, {0.5f, -0.25f});
        net.output<float>(out);
        ASSERT_EQ(net.run(443), NetStatus::ok);
        const auto result = net.result<float>();
        size_t at = 0;
        for (int o = 0; o < out.c; ++o)
            for (int d = 0; d < out.d; ++d)
                for (int y = 0; y < out.h; ++y)
                    for (int x = 0; x < out.w; ++x) {
                        float sum = o == 0 ? 0.5f : -0.25f;
                        // The second output's weights start at 2 * 27 = 54.
                        size_t tap = static_cast<size_t>(o * kIn.c * 27);
                        for (int c = 0; c < kIn.c; ++c)
                            for (int a = 0; a < 3; ++a)
                                for (int i = 0; i < 3; ++i)
                                    for (int j = 0; j < 3; ++j) {
                                        // Output depth 0 covers -1 to 1 and depth 1 covers 1 to 3,
                                        // so the padding behind is not reached.
                                        const int z = fold(mode, 2 * d - 1 + a, kIn.d);
                                        const int r = fold(mode, y - 1 + i, kIn.h);
                                        const int s = fold(mode, x - 1 + j, kIn.w);
                                        const int pixel = ((c * kIn.d + z) * kIn.h + r) * kIn.w + s;
                                        // One coordinate outside is enough for the pad value;
                                        // pixel is then meaningless and not used.
                                        const bool inside = z >= 0 && r >= 0 && s >= 0;
                                        sum += weights[tap++] * (inside ? in[static_cast<size_t>(pixel)] : 3);
                                    }
                        // Compared exactly, so the sum must begin with the bias and add the taps
                        // in this order; another order may round differently.
                        ASSERT_EQ(result[at++], sum) << "mode " << mode;
                    }
    }
}

TEST(Conv3d, RefusesGroupsAndRepeatedEdges) {
    for (const bool groups : {true, false}) {
        OneOperator<Conv3dOp> net;
        setUp(net.op, groups ? 0 : 3);
        // Two channels would divide evenly into two groups, yet groups are refused; the other
        // round fails by its pad mode of 3.
        if (groups) net.op.group = 2;
        net.input<float>({1, 2}, {1, 2});
        net.output<float>({1, 2});
        EXPECT_EQ(net.run(443), NetStatus::invalid);
    }
}

}  // namespace
}  // namespace tov::nn
