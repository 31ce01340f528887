/*
 * Checks DeConvOp against a direct transposed convolution. The shared cases give the operator's
 * settings and, through outputOf, the size of the result; spread then adds up raw sums for the
 * whole output, and the tests apply bias, activation or integer scaling to them. Floats must agree
 * to the last bit, so spread fixes the order of additions, while integers are summed in 64 bits.
 */
#include <algorithm>

#include "one_operator.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::noise;
using test::OneOperator;

// One top and one left pad stand for both sides of their axis, as outputOf takes each off twice.
struct Case {
    Dims in;
    int out, groups, kernelH, kernelW, stride, dilation, top, left;
};

const Case kCases[] = {
    {{1, 3, 4, 5}, 2, 1, 2, 2, 2, 1, 0, 0},
    {{2, 4, 5, 3}, 4, 2, 3, 4, 2, 1, 1, 1},
    {{1, 2, 4, 4}, 2, 1, 3, 3, 1, 2, 2, 1},
    {{1, 4, 3, 3}, 6, 1, 1, 1, 1, 1, 0, 0},
};

// Inverts the size rule of a convolution. Height 5 with kernel 3, stride 2, dilation 1 and pad 1
// gives 2 + 1 + 8 - 2 = 9.
Dims outputOf(const Case& c) {
    const auto size = [&](int in, int kernel, int pad) {
        return (kernel - 1) * c.dilation + 1 + (in - 1) * c.stride - 2 * pad;
    };
    return {c.in.n, c.out, size(c.in.h, c.kernelH, c.top), size(c.in.w, c.kernelW, c.left)};
}

/// Spreads each input pixel over the output: products are summed over the input's maps, then over the taps.
template <class Sum, class T, class W>
std::vector<Sum> spread(const Case& c, const std::vector<T>& in, const std::vector<W>& weights, int zeroIn,
                        int zeroWeight) {
    const Dims out = outputOf(c);
    // Starts at zero, and must, because output pixels that no tap reaches keep this value and the
    // others accumulate on it.
    std::vector<Sum> sums(static_cast<size_t>(out.count()));
    const int mapsIn = c.in.c / c.groups, mapsOut = c.out / c.groups;
    for (int n = 0; n < out.n; ++n)
        for (int o = 0; o < out.c; ++o)
            for (int i = 0; i < c.kernelH; ++i)
                for (int j = 0; j < c.kernelW; ++j)
                    for (int r = 0; r < c.in.h; ++r)
                        for (int s = 0; s < c.in.w; ++s) {
                            // Input row r lands on a grid of stride steps, and the tap moves it on
                            // by its dilated offset. With pad 1, row 0 under tap 0 falls on -1 and
                            // is dropped below.
                            const int y = r * c.stride + i * c.dilation - c.top;
                            const int x = s * c.stride + j * c.dilation - c.left;
                            if (y < 0 || y >= out.h || x < 0 || x >= out.w) continue;
                            // The maps are summed apart before joining the output pixel. Adding
                            // each product straight to sums would round floats in another order.
                            Sum product = 0;
                            for (int m = 0; m < mapsIn; ++m) {
                                // With 4 maps in, 4 out and 2 groups, output 3 reads maps 2 and 3.
                                const int map = o / mapsOut * mapsIn + m;
                                // Weights are stored by input map first, then by output map within
                                // the group, the reverse of a plain convolution's layout.
                                const int tap =
                                    ((map * mapsOut + o % mapsOut) * c.kernelH + i) * c.kernelW + j;
                                const int pixel = ((n * c.in.c + map) * c.in.h + r) * c.in.w + s;
                                // For 8- and 16-bit types the subtraction is done in int after
                                // promotion, so a weight of 0 less 130 is -130 and doesn't wrap.
                                // The float test passes zeros, which change nothing.
                                product +=
                                    static_cast<Sum>(weights[static_cast<size_t>(tap)] -
                                                     static_cast<W>(zeroWeight)) *
                                    static_cast<Sum>(in[static_cast<size_t>(pixel)] - static_cast<T>(zeroIn));
                            }
                            sums[static_cast<size_t>(((n * out.c + o) * out.h + y) * out.w + x)] += product;
                        }
    return sums;
}

// The kernel size isn't set on the operator; in these tests the dimensions of the weight tensor
// carry it. Pads are given for top and left, and the output's declared size reflects the other two
// sides.
void setUp(const Case& c, DeConvOp& op) {
    op.group = static_cast<uint32_t>(c.groups);
    op.num_output = static_cast<uint32_t>(c.out);
    op.stride_h = op.stride_w = static_cast<uint32_t>(c.stride);
    op.dilation_h = op.dilation_w = static_cast<uint32_t>(c.dilation);
    op.pad_top = c.top, op.pad_left = c.left;
    op.bias_term = 1;
}

TEST(DeConv, SpreadsThePixelsToTheLastBit) {
    for (const Case& c : kCases) {
        const Dims out = outputOf(c), taps{c.in.c, c.out / c.groups, c.kernelH, c.kernelW};
        const auto in = noise<float>(c.in.count(), -2, 2), weights = noise<float>(taps.count(), -1, 1, 2),
                   bias = noise<float>(c.out, -1, 1, 3);
        OneOperator<DeConvOp> net;
        setUp(c, net.op);
        net.op.activation = 1;
        net.input(c.in, in);
        net.constant(taps, weights);
        net.constant({1, c.out}, bias);
        net.output<float>(out);
        ASSERT_EQ(net.run(120), NetStatus::ok);
        const auto result = net.result<float>(), sums = spread<float>(c, in, weights, 0, 0);
        for (size_t i = 0; i < result.size(); ++i) {
            // Recovers the channel from the flat index. With outputs of 9 x 6 and 4 channels,
            // element 300 is in plane 300 / 54 = 5, which is channel 1 of the second image.
            const size_t o = i / static_cast<size_t>(out.h * out.w) % static_cast<size_t>(out.c);
            ASSERT_EQ(result[i], std::max(sums[i] + bias[o], 0.0f)) << i;
        }
    }
}

// Both pixel widths take the input's zero point off inside the sum, so the bias here carries no
// correction for it.
template <class T>
void expectIntegerSums(const Case& c) {
    constexpr int kShift = 8, kMultiplier = 3, kZeroIn = 90, kZeroWeight = 130, kZeroOut = 5;
    const Dims out = outputOf(c), taps{c.in.c, c.out / c.groups, c.kernelH, c.kernelW};
    const auto in = noise<T>(c.in.count(), 0, std::numeric_limits<T>::max());
    const auto weights = noise<uint8_t>(taps.count(), 0, 255, 2);
    const auto bias = noise<int32_t>(c.out, 0, 20000, 3);
    OneOperator<DeConvOp> net;
    setUp(c, net.op);
    net.op.multiplier = kMultiplier;
    net.op.shift = kShift;
    net.input(c.in, in).zero_point = kZeroIn;
    net.constant(taps, weights).zero_point = kZeroWeight;
    net.constant({1, c.out}, bias);
    net.output<T>(out).zero_point = kZeroOut;
    ASSERT_EQ(net.run(62), NetStatus::ok);
    const auto result = net.result<T>();
    const auto sums = spread<int64_t>(c, in, weights, kZeroIn, kZeroWeight);
    for (size_t i = 0; i < result.size(); ++i) {
        const size_t o = i / static_cast<size_t>(out.h * out.w) % static_cast<size_t>(out.c);
        // 128 is half of 1 << 8 and rounds to nearest. If sum and bias make 100, then (300 + 128)
        // >> 8 = 1, and the zero point makes it 6. The clamp comes after the zero point is added.
        const int64_t scaled = (((sums[i] + bias[o]) * kMultiplier + 128) >> kShift) + kZeroOut;
        ASSERT_EQ(result[i], std::clamp<int64_t>(scaled, 0, std::numeric_limits<T>::max())) << i;
    }
}

TEST(DeConv, OfIntegersEqualsItsFormula) {
    for (const Case& c : kCases) {
        expectIntegerSums<uint8_t>(c);
        expectIntegerSums<uint16_t>(c);
    }
}

}  // namespace
}  // namespace tov::nn
