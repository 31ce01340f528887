/*
 * Runs convolutions in networks of one operator and holds the results against the portable
 * implementation, which gets the same attributes and the same noise. A Case describes the layer,
 * setUp() copies it into the operator, and runFloats() or runBytes() adds input, weights and
 * biases, then the output, before running. Floats may differ by rounding, bytes by one. The
 * remaining tests build their networks themselves: weights that arrive as an input, layers that
 * must be refused with a certain message, and allocations that fail one after the other.
 */
#include "nn/vector/conv.h"

#include <algorithm>
#include <cstring>

#include "nn/portable/classes.h"
#include "one_operator.h"
#include "support/captured_log.h"
#include "support/fail.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::noise;
using test::OneOperator;
using test::OperatorNet;

struct Case {
    Dims in;
    int out, groups, kernelH, kernelW, stride, dilation;
    int top, left, bottom, right;
    uint32_t activation;

    // An output has weights only for its own group's input maps: 8 maps in 2 groups give 4.
    Dims taps() const { return {out, in.c / groups, kernelH, kernelW}; }
    Dims result() const {
        const auto side = [&](int size, int kernel) {
            // Counts the places where the dilated window fits: a height of 12 with 1 row of
            // padding, kernel 3 and stride 2 gives (13 - 2 - 1) / 2 + 1 = 6.
            return (size - dilation * (kernel - 1) - 1) / stride + 1;
        };
        return {in.n, out, side(in.h + top + bottom, kernelH), side(in.w + left + right, kernelW)};
    }
};

// ReportsMissingMemory picks entries 1 and 7 by their place, so inserting a case before them
// changes what it tests.
const Case kCases[] = {
    // kernels of their own, with groups, single maps, pads and every activation
    {{2, 8, 9, 11}, 6, 2, 3, 3, 1, 1, 1, 1, 1, 1, 1},
    {{2, 6, 12, 13}, 6, 6, 3, 3, 2, 1, 0, 0, 1, 1, 2},
    {{1, 5, 20, 20}, 5, 5, 5, 5, 1, 1, 2, 2, 2, 2, 3},
    {{2, 20, 50, 45}, 19, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0},
    {{1, 4, 7, 9}, 8, 1, 1, 1, 2, 1, 1, 0, 0, 1, 1},
    {{1, 1, 9, 9}, 1, 1, 7, 6, 1, 1, 3, 2, 3, 3, 0},
    {{1, 3, 17, 18}, 4, 1, 3, 3, 1, 4, 4, 4, 4, 4, 0},
    // no kernel: dilation 3, uneven sides
    {{2, 4, 10, 10}, 6, 2, 3, 3, 1, 3, 3, 3, 3, 3, 3},
    {{1, 3, 9, 9}, 3, 3, 6, 7, 1, 1, 0, 1, 0, 1, 0},
    // the window covers the picture
    {{2, 6, 11, 11}, 10, 2, 11, 11, 1, 1, 0, 0, 0, 0, 1},
    {{1, 8, 9, 9}, 8, 8, 9, 9, 2, 1, 0, 0, 0, 0, 0},
};

// Asks for a bias in every case; a test without one has to reset bias_term after this call.
template <class Net>
void setUp(const Case& c, Net& net) {
    ConvOp& op = net.op;
    op.group = static_cast<uint32_t>(c.groups);
    op.num_output = static_cast<uint32_t>(c.out);
    op.kernel_h = static_cast<uint32_t>(c.kernelH);
    op.kernel_w = static_cast<uint32_t>(c.kernelW);
    op.stride_h = op.stride_w = static_cast<uint32_t>(c.stride);
    op.dilation_h = op.dilation_w = static_cast<uint32_t>(c.dilation);
    op.pad_top = c.top, op.pad_left = c.left, op.pad_bottom = c.bottom, op.pad_right = c.right;
    op.activation = c.activation;
    op.bias_term = 1;
}

std::vector<float> runFloats(const Case& c, OperatorNet<ConvOp>&& net, uint32_t id) {
    setUp(c, net);
    net.input(c.in, noise<float>(c.in.count(), -1, 1));
    net.constant(c.taps(), noise<float>(c.taps().count(), -1, 1, 2));
    net.constant({1, c.out}, noise<float>(c.out, -1, 1, 3));
    net.constant({1, c.out}, noise<float>(c.out, 0, 1, 4));
    net.output<float>(c.result());
    EXPECT_EQ(net.run(id), NetStatus::ok);
    return net.result<float>();
}

// Each side draws its own blobs, so the comparison holds only if noise() gives equal values for
// equal arguments.
TEST(VectorConv, AgreesWithThePortableOne) {
    for (const Case& c : kCases) {
        SCOPED_TRACE(testing::Message() << c.kernelH << " x " << c.kernelW << " on " << c.in.h);
        const auto result = runFloats(c, OneOperator<ConvOp>(), 109);
        const auto expected = runFloats(c, OperatorNet<ConvOp>(portable::classes()), 12);
        // The number of products in one output. Each is at most 1 in size, and the rounding error
        // grows with their number: the first case has 4 * 3 * 3 = 36, which allows 3.6e-5.
        const float most = static_cast<float>(c.taps().count() / c.out);
        for (size_t i = 0; i < expected.size(); ++i) ASSERT_NEAR(result[i], expected[i], most * 1e-6f) << i;
    }
}

std::vector<uint8_t> runBytes(const Case& c, OperatorNet<ConvOp>&& net, uint32_t id) {
    setUp(c, net);
    net.op.multiplier = 37;
    net.op.shift = 17;
    // The portable one is told what lies outside.
    const uint8_t zero = 99;
    // Writes one byte of pad_value, the input's zero point, so that padding stands for the value
    // 0.
    std::memcpy(&net.op.pad_value, &zero, sizeof zero);
    net.input(c.in, noise<uint8_t>(c.in.count(), 0, 256)).zero_point = zero;
    net.constant(c.taps(), noise<uint8_t>(c.taps().count(), 0, 256, 2)).zero_point = 120;
    net.constant({1, c.out}, noise<int32_t>(c.out, -30000, 30000, 3));
    net.output<uint8_t>(c.result()).zero_point = 100;
    EXPECT_EQ(net.run(id), NetStatus::ok);
    return net.result<uint8_t>();
}

TEST(VectorConv, OfBytesIsAtMostOneAway) {
    for (const Case& c : kCases) {
        SCOPED_TRACE(testing::Message() << c.kernelH << " x " << c.kernelW << " on " << c.in.h);
        const auto result = runBytes(c, OneOperator<ConvOp>(), 109);
        const auto expected = runBytes(c, OperatorNet<ConvOp>(portable::classes()), 13);
        for (size_t i = 0; i < expected.size(); ++i) ASSERT_NEAR(result[i], expected[i], 1) << i;
    }
}

TEST(VectorConv, TakesWeightsThatTheNetworkComputes) {
    const Case c{{1, 1, 5, 5}, 2, 1, 3, 3, 1, 1, 0, 0, 0, 0, 0};
    OneOperator<ConvOp> net;
    setUp(c, net);
    // setUp() has asked for a bias, but this network gets no blob for it.
    net.op.bias_term = 0;
    net.input(c.in, std::vector<float>(25, 1));
    // Planes of 9 lie 12 apart.
    std::vector<float> weights(18, 1);
    // Every input is 1, so an output is the sum of its weights: 9 ones or 9 twos. Reading the
    // second plane from element 9 instead of 12 would take in three elements of padding and miss
    // three of the twos.
    std::fill(weights.begin() + 9, weights.end(), 2.0f);
    net.input<float>({2, 1, 3, 3}, weights);
    net.output<float>(c.result());
    ASSERT_EQ(net.run(109), NetStatus::ok);
    const auto result = net.result<float>();
    EXPECT_EQ(result.front(), 9);
    EXPECT_EQ(result.back(), 18);
}

TEST(VectorConv, SaysWhatItRefuses) {
    // The output's size stands apart from Case::result(), because some refusals need one that
    // doesn't follow from the layer: without pads a 3x3 window on 5x5 reaches 3x3 places, not the
    // 5x5 asked for.
    struct Refused {
        Case c;
        Dims out;
        NetStatus status;
        const char* message;
    };
    for (const Refused& r : {
             Refused{{{1, 7, 5, 5}, 6, 2, 3, 3, 1, 1, 1, 1, 1, 1, 0},
                     {1, 6, 5, 5},
                     NetStatus::invalid,
                     ": [ERROR]: Group convolution error.\n"},
             Refused{{{1, 1, 5, 5}, 1, 1, 3, 3, 1, 1, 1, -1, 1, 1, 0},
                     {1, 1, 5, 3},
                     NetStatus::invalid,
                     ": [ERROR] mf_TovN_MakeBorder3D_Neon_FL\n"},
             Refused{{{2, 1, 5, 5}, 1, 1, 3, 3, 1, 1, 1, 1, 1, 1, 0},
                     {1, 1, 5, 5},
                     NetStatus::invalid,
                     ": Error: The batch size of input and output is not equal.\n"},
             Refused{{{1, 1, 5, 5}, 1, 1, 3, 3, 1, 1, 1, 1, 1, 1, 5},
                     {1, 1, 5, 5},
                     NetStatus::invalid,
                     ": Error: Unsupported relu(5) in convolution.\n"},
             // an output beyond what the windows reach, a group count of 0
             Refused{{{1, 1, 5, 5}, 1, 1, 3, 3, 1, 1, 0, 0, 0, 0, 0}, {1, 1, 5, 5}, NetStatus::invalid, ""},
             Refused{{{1, 1, 5, 5}, 1, 0, 3, 3, 1, 1, 1, 1, 1, 1, 0}, {1, 1, 5, 5}, NetStatus::invalid, ""},
         }) {
        OneOperator<ConvOp> net;
        setUp(r.c, net);
        net.input(r.c.in, noise<float>(r.c.in.count(), 0, 1));
        // Built by hand, since Case::taps() would divide by the group count, which is 0 in the
        // last case.
        const Dims taps{r.c.out, r.c.in.c, r.c.kernelH, r.c.kernelW};
        net.constant(taps, noise<float>(taps.count(), 0, 1));
        net.constant({1, r.c.out}, noise<float>(r.c.out, 0, 1));
        net.output<float>(r.out);
        const CapturedLog captured;
        EXPECT_EQ(net.run(109), r.status);
        const std::string log = captured.text();
        EXPECT_NE(log.find(r.message), std::string::npos) << log;
        EXPECT_NE(log.find(": [ERROR] mf_TovN_Conv_FLOAT_OpEnv_KnlSlide\n"), std::string::npos) << log;
    }
}

TEST(VectorConv, ReportsMissingMemory) {
    // a kernel, the portable way for bytes
    for (const size_t i : {size_t{1}, size_t{7}}) {
        const Case& c = kCases[i];
        // Goes on until run() gets through without reaching the nth allocation. A new network each
        // time keeps whatever a failed run left behind out of the next one.
        for (int n = 1;; ++n) {
            OneOperator<ConvOp> net;
            setUp(c, net);
            net.input(c.in, noise<uint8_t>(c.in.count(), 0, 256));
            net.constant(c.taps(), noise<uint8_t>(c.taps().count(), 0, 256));
            net.constant({1, c.out}, noise<int32_t>(c.out, 0, 9));
            net.output<uint8_t>(c.result());
            // Starts only when the blobs are in place, so that the failure falls into run().
            tov::test::FailAllocation fail(n);
            const NetStatus status = net.run(109);
            if (!fail.happened()) break;
            EXPECT_EQ(status, NetStatus::noMemory) << n;
        }
    }
}

}  // namespace
}  // namespace tov::nn
