/*
 * Checks ConvOp against a slow, direct convolution written out here. A case from the shared table
 * is turned into an operator by setUp and into an output shape by outputOf; after the run, window
 * recomputes a result element by walking the taps and asking pixel for the input, which fold maps
 * back into the picture. Float results must match exactly, so the order of additions in window is
 * part of what is tested. Integer results are compared with a 64-bit sum that is scaled, shifted
 * and clamped. The last tests cover weights that arrive as an input and shapes or modes that must
 * be refused.
 */
#include <algorithm>
#include <cmath>

#include "one_operator.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::noise;
using test::OneOperator;

// The table fills this by position, so adding or moving a field shifts the meaning of later
// numbers in the rows. Padding runs top, left, bottom, right, and stride and dilation serve both
// axes.
struct Case {
    Dims in;
    int out, groups, kernelH, kernelW, stride, dilation;
    int top, left, bottom, right;
    uint32_t padMode, activation;
};

const Case kCases[] = {
    {{1, 3, 7, 9}, 5, 1, 3, 3, 1, 1, 1, 1, 1, 1, 0, 0},
    {{2, 4, 8, 8}, 4, 2, 3, 3, 2, 1, 0, 0, 1, 1, 0, 1},
    {{1, 6, 9, 11}, 6, 6, 5, 3, 1, 1, 2, 1, 2, 1, 1, 2},
    {{2, 4, 6, 5}, 8, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 3},
    {{1, 2, 12, 10}, 3, 1, 3, 5, 2, 2, 2, 4, 2, 4, 2, 0},
    {{1, 2, 9, 9}, 2, 1, 3, 3, 1, 1, 3, 3, 3, 3, 3, 0},
    {{1, 1, 4, 70}, 1, 1, 1, 3, 1, 1, 0, 1, 0, 1, 0, 0},
    // more taps than 32 bits are sure to hold for 16-bit pixels
    {{1, 24, 5, 5}, 6, 1, 3, 3, 1, 1, 1, 1, 1, 1, 0, 0},
};

// A kernel covers dilation * (kernel - 1) + 1 pixels, and the division drops a last step that
// doesn't fit. Height 12 with pads 2 + 2, kernel 3, stride 2 and dilation 2 gives (12 + 4 - 4 - 1)
// / 2 + 1 = 6.
int outputSize(int in, int pads, int kernel, const Case& c) {
    return (in + pads - c.dilation * (kernel - 1) - 1) / c.stride + 1;
}

Dims outputOf(const Case& c) {
    return {c.in.n, c.out, outputSize(c.in.h, c.top + c.bottom, c.kernelH, c),
            outputSize(c.in.w, c.left + c.right, c.kernelW, c)};
}

// Returns the index inside 0..n-1 that stands in for z, or -1 when mode 0 asks for the fill value.
// With n = 5, z = -1 becomes 1 in mode 1, 0 in mode 2 and 0 in mode 3.
int fold(uint32_t mode, int z, int n) {
    if (z >= 0 && z < n) return z;
    if (mode == 0) return -1;
    if (mode == 3) return std::clamp(z, 0, n - 1);
    // Mirrored: at the outermost pixel, or at its edge.
    const int edge = mode == 2 ? 1 : 0;
    // Reflects once, so the padding must stay below n in mode 1 and may reach n in mode 2; beyond
    // that the index is outside again. For z = n = 5 this gives 3 in mode 1 and 4 in mode 2.
    return z < 0 ? -z - edge : n - 1 - (z - n + 1 - edge);
}

/// The pixel under a tap, in a padded picture.
template <class T>
T pixel(const Case& c, const std::vector<T>& in, int n, int map, int y, int x, T outside) {
    y = fold(c.padMode, y, c.in.h);
    x = fold(c.padMode, x, c.in.w);
    // A single axis outside the picture is enough for the fill value, and the test has to come
    // before the index is formed, since -1 would address a neighbouring row or map.
    return y < 0 || x < 0 ? outside : in[static_cast<size_t>(((n * c.in.c + map) * c.in.h + y) * c.in.w + x)];
}

/// add(sum, weight, pixel) over the window of one output, in the order that the results are defined by.
template <class Sum, class T, class W, class Add>
Sum window(const Case& c, const std::vector<T>& in, const std::vector<W>& weights, int n, int o, int y, int x,
           T outside, Add add) {
    // Outputs of one group share a block of input maps. With 4 maps in, 4 out and 2 groups, output
    // 3 starts at 3 / 2 * 2 = 2 and reads maps 2 and 3.
    const int maps = c.in.c / c.groups, first = o / (c.out / c.groups) * maps;
    Sum sum = 0;
    // Float addition isn't associative, so reordering these loops could change the last bits and
    // fail the exact comparison.
    for (int m = 0; m < maps; ++m)
        for (int i = 0; i < c.kernelH; ++i)
            for (int j = 0; j < c.kernelW; ++j)
                sum = add(sum, weights[static_cast<size_t>(((o * maps + m) * c.kernelH + i) * c.kernelW + j)],
                          pixel(c, in, n, first + m, y * c.stride - c.top + i * c.dilation,
                                x * c.stride - c.left + j * c.dilation, outside));
    return sum;
}

// Doesn't set pad_value, multiplier, shift or zero points; the tests add those where they need
// them. Since bias_term is 1, callers also have to supply a bias tensor after the weights.
void setUp(const Case& c, ConvOp& op) {
    op.group = static_cast<uint32_t>(c.groups);
    op.num_output = static_cast<uint32_t>(c.out);
    op.kernel_h = static_cast<uint32_t>(c.kernelH);
    op.kernel_w = static_cast<uint32_t>(c.kernelW);
    op.stride_h = op.stride_w = static_cast<uint32_t>(c.stride);
    op.dilation_h = op.dilation_w = static_cast<uint32_t>(c.dilation);
    op.pad_top = c.top, op.pad_left = c.left, op.pad_bottom = c.bottom, op.pad_right = c.right;
    op.pad_mode = c.padMode;
    op.activation = c.activation;
    op.bias_term = 1;
    op.oc_blocks = 1;
}

// Activation 1 cuts below 0, 2 cuts to 0..6, and 3 multiplies negative values by the channel's
// slope. Other numbers leave x as it is.
float activated(uint32_t activation, float x, float slope) {
    if (activation == 1) return std::max(x, 0.0f);
    if (activation == 2) return std::min(std::max(x, 0.0f), 6.0f);
    return activation == 3 && x < 0 ? x * slope : x;
}

TEST(Conv, AddsUpTheWindowsToTheLastBit) {
    for (const Case& c : kCases) {
        SCOPED_TRACE(testing::Message() << c.in.h << " x " << c.in.w << ", mode " << c.padMode);
        const Dims out = outputOf(c), taps{c.out, c.in.c / c.groups, c.kernelH, c.kernelW};
        const auto in = noise<float>(c.in.count(), -2, 2), weights = noise<float>(taps.count(), -1, 1, 2),
                   bias = noise<float>(c.out, -1, 1, 3), slopes = noise<float>(c.out, 0, 1, 4);
        OneOperator<ConvOp> net;
        setUp(c, net.op);
        net.op.pad_value = 0.5f;
        net.input(c.in, in);
        net.constant(taps, weights);
        net.constant({1, c.out}, bias);
        // Slopes are supplied in every case, though the expected value uses them only with
        // activation 3.
        net.constant({1, c.out}, slopes);
        net.output<float>(out);
        ASSERT_EQ(net.run(12), NetStatus::ok);
        const auto result = net.result<float>();
        // Runs along with the four loops, which visit the result in its storage order: image,
        // channel, row, column.
        size_t i = 0;
        for (int n = 0; n < out.n; ++n)
            for (int o = 0; o < out.c; ++o)
                for (int y = 0; y < out.h; ++y)
                    for (int x = 0; x < out.w; ++x, ++i) {
                        const float sum = window<float>(c, in, weights, n, o, y, x, 0.5f,
                                                        [](float s, float w, float p) { return s + w * p; });
                        const auto channel = static_cast<size_t>(o);
                        // The bias joins after the whole window is summed. Starting the sum from
                        // the bias could round differently and break the exact match.
                        ASSERT_EQ(result[i], activated(c.activation, sum + bias[channel], slopes[channel]))
                            << n << ", " << o << ", " << y << ", " << x;
                    }
    }
}

// Computes the expected integers as clamp(((sum + bias) * multiplier + half) >> shift + zero
// point), with the zero points taken off weights and, for 16-bit pixels, off the input. The bounds
// of input and bias grow with T, so the wider type gets larger sums.
template <class T>
void expectIntegerSums(const Case& c, int zeroIn, int outside) {
    constexpr int kShift = 10, kMultiplier = 37, kZeroWeight = 120, kZeroOut = 13;
    const Dims out = outputOf(c), taps{c.out, c.in.c / c.groups, c.kernelH, c.kernelW};
    const double most = std::numeric_limits<T>::max();
    const auto in = noise<T>(c.in.count(), 0, most);
    const auto weights = noise<uint8_t>(taps.count(), 0, 255, 2);
    const auto bias = noise<int32_t>(c.out, -1000, 1000 * most / 16, 3);
    OneOperator<ConvOp> net;
    setUp(c, net.op);
    net.op.multiplier = kMultiplier;
    net.op.shift = kShift;
    const auto value = static_cast<T>(outside);
    // The fill value is stored as the raw bytes of T at the start of pad_value; assigning it would
    // convert the number to floating point instead.
    std::memcpy(&net.op.pad_value, &value, sizeof value);
    net.input(c.in, in).zero_point = zeroIn;
    net.constant(taps, weights).zero_point = kZeroWeight;
    net.constant({1, c.out}, bias);
    net.output<T>(out).zero_point = kZeroOut;
    ASSERT_EQ(net.run(13), NetStatus::ok);
    const auto result = net.result<T>();
    // The bias of 8-bit networks includes what the input's zero would take away.
    const int zero = sizeof(T) == 1 ? 0 : zeroIn;
    size_t i = 0;
    for (int n = 0; n < out.n; ++n)
        for (int o = 0; o < out.c; ++o)
            for (int y = 0; y < out.h; ++y)
                for (int x = 0; x < out.w; ++x, ++i) {
                    int64_t sum = window<int64_t>(
                        c, in, weights, n, o, y, x, value,
                        [&](int64_t s, int w, int p) { return s + int64_t{w - kZeroWeight} * (p - zero); });
                    sum = (sum + bias[static_cast<size_t>(o)]) * kMultiplier;
                    // Adding half of 1 << 10 before the shift rounds to nearest, with ties going
                    // up. A sum of 100 gives 3700 + 512 = 4212, shifted to 4, and 17 with the zero
                    // point; -100 gives -4 and so 9.
                    const int64_t scaled = ((sum + (1 << (kShift - 1))) >> kShift) + kZeroOut;
                    ASSERT_EQ(result[i], std::clamp<int64_t>(scaled, 0, std::numeric_limits<T>::max()));
                }
}

TEST(Conv, OfIntegersEqualsItsFormula) {
    for (const Case& c : kCases) {
        expectIntegerSums<uint8_t>(c, 99, 7);
        expectIntegerSums<uint16_t>(c, 300, 700);
    }
}

TEST(Conv, TakesWeightsThatTheNetworkComputes) {
    OneOperator<ConvOp> net;
    setUp({{}, 2, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0}, net.op);
    net.input<float>({1, 1, 1, 2}, {1, 2});
    // The weights come in as a second input instead of a constant, with the bias still behind
    // them. Output map 1 at the second pixel is 2 * 100 + 2 = 202.
    net.input<float>({2, 1, 1, 1}, {10, 100});
    net.constant<float>({1, 2}, {1, 2});
    net.output<float>({1, 2, 1, 2});
    ASSERT_EQ(net.run(12), NetStatus::ok);
    EXPECT_EQ(net.result<float>(), (std::vector<float>{11, 21, 102, 202}));
}

TEST(Conv, RefusesWhatWouldLeaveTheTensors) {
    struct Refused {
        Case c;
        Dims out;
        NetStatus status;
    };
    // In the third row the size formula yields (2 - 2 - 1) / 2 + 1 = 1, because -1 / 2 truncates
    // to 0. The declared 1 x 1 output therefore agrees with the formula, and the refusal must come
    // from comparing kernel and picture. The last row has no padding at all, yet mode 4 is still
    // refused.
    for (const Refused& r : {
             // mirrored further than the picture reaches
             Refused{{{1, 1, 2, 2}, 1, 1, 3, 3, 1, 1, 2, 2, 2, 2, 1, 0}, {1, 1, 4, 4}, NetStatus::invalid},
             // an output of another size, a kernel larger than the picture, uneven groups
             Refused{{{1, 1, 4, 4}, 1, 1, 3, 3, 1, 1, 0, 0, 0, 0, 0, 0}, {1, 1, 4, 4}, NetStatus::badShape},
             Refused{{{1, 1, 2, 2}, 1, 1, 3, 3, 2, 1, 0, 0, 0, 0, 0, 0}, {1, 1, 1, 1}, NetStatus::badShape},
             Refused{{{1, 3, 4, 4}, 2, 2, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0}, {1, 2, 4, 4}, NetStatus::badShape},
             Refused{{{1, 1, 4, 4}, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0, 4, 0}, {1, 1, 4, 4}, NetStatus::invalid},
         }) {
        OneOperator<ConvOp> net;
        setUp(r.c, net.op);
        const Dims taps{r.c.out, r.c.in.c / r.c.groups, r.c.kernelH, r.c.kernelW};
        net.input(r.c.in, noise<float>(r.c.in.count(), 0, 1));
        net.constant(taps, noise<float>(taps.count(), 0, 1));
        net.constant({1, r.c.out}, noise<float>(r.c.out, 0, 1));
        net.output<float>(r.out);
        EXPECT_EQ(net.run(12), r.status) << r.c.in.h;
    }
}

}  // namespace
}  // namespace tov::nn
