/*
 * Checks softmax along different axes against a direct double-precision calculation, which shares
 * provides for a dense tensor. Floats are compared closely, bytes within one step after the test
 * has filled the operator's table of exponentials. An axis code outside the known ones has to be
 * refused with a status and two log lines.
 */
#include <cmath>

#include "judge.h"
#include "support/captured_log.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::noise;
using test::OneOperator;

/// The shares of the lines that differ in coordinate `axis` only, of a dense tensor.
std::vector<float> shares(const Dims& d, const std::vector<float>& in, int axis) {
    const int size[] = {d.n, d.c, d.h, d.w};
    // The distance between neighbours along the axis: the product of the sizes behind it. For
    // 2x3x5x61 that is 305 along axis 1 and 61 along axis 2.
    size_t step = 1;
    for (int i = 3; i > axis; --i) step *= static_cast<size_t>(size[i]);
    const auto count = static_cast<size_t>(size[axis]);
    std::vector<float> out(in.size());
    for (size_t i = 0; i < in.size(); ++i) {
        // i / step % count is the coordinate along the axis, and a line is handled once, from its
        // element at 0. Along axis 2 of that shape, i = 61 has coordinate 1 and is passed over, i
        // = 305 starts a line again.
        if (i / step % count != 0) continue;
        double sum = 0;
        for (size_t k = 0; k < count; ++k) sum += std::exp(double{in[i + k * step]});
        for (size_t k = 0; k < count; ++k) {
            out[i + k * step] = static_cast<float>(std::exp(double{in[i + k * step]}) / sum);
        }
    }
    return out;
}

TEST(Softmax, SharesOutFloats) {
    struct Case {
        // What the operator is given, while axis is the index into n, c, h, w that shares works
        // with.
        uint32_t code;
        int axis;
    };
    // 3 is one more name for columns; more than a strip of pixels.
    for (const Case& c : {Case{1, 1}, Case{2, 2}, Case{3, 2}}) {
        const Dims dims{2, 3, 5, 61};
        const auto in = noise<float>(dims.count(), -10, 10);
        OneOperator<SoftmaxOp> net;
        net.op.axis = c.code;
        net.input(dims, in);
        net.output<float>(dims);
        ASSERT_EQ(net.run(134), NetStatus::ok);
        test::expectNear(net.result<float>(), shares(dims, in, c.axis), 1e-6);
    }
}

TEST(Softmax, SharesOutBytes) {
    // Values in steps of 1/32, shares in steps of 1/256.
    constexpr float kIn = 1 / 32.0f;
    // For bytes, code 3 means the last dimension, unlike for floats above, so code and index agree
    // here.
    for (const int axis : {1, 2, 3}) {
        const Dims dims{2, 3, 5, 11};
        const auto in = noise<uint8_t>(dims.count(), 0, 256);
        std::vector<float> values;
        for (const int q : in) values.push_back(kIn * static_cast<float>(q));
        OneOperator<SoftmaxOp> net;
        net.op.axis = static_cast<uint32_t>(axis);
        for (int d = 0; d < 256; ++d) {
            // Shares depend on differences between values alone, so decaying powers for the 256
            // possible distances are enough. Distance 0 gives 32768, which fits 16 bits, and
            // distance 32 gives 32768 / e, rounded to 12055.
            net.op.exp_table[d] = static_cast<uint16_t>(std::lround(32768 * std::exp(-d * kIn)));
        }
        net.input(dims, in);
        net.output<uint8_t>(dims).scale = 1 / 256.0f;
        ASSERT_EQ(net.run(134), NetStatus::ok);
        std::vector<uint8_t> expected;
        for (const float s : shares(dims, values, axis)) {
            // A share close to 1 would round to 256 and wrap to 0 without the limit. It is 255L
            // because lround returns long and std::min wants both types alike.
            expected.push_back(static_cast<uint8_t>(std::min(std::lround(256 * s), 255L)));
        }
        test::expectNear(net.result<uint8_t>(), expected, 1);
    }
}

TEST(Softmax, KnowsThreeAxes) {
    OneOperator<SoftmaxOp> net;
    // The status is unsupported here, not invalid as for most refusals in the neighbouring tests.
    net.op.axis = 4;
    net.input<float>({}, {1});
    net.output<float>({});
    const CapturedLog captured;
    EXPECT_EQ(net.run(134), NetStatus::unsupported);
    EXPECT_EQ(captured.text(),
              "mf_TovN_Softmax_Neon_Outplace_Img_FL@1167: Error: Unsupported Softmax Type.\n"
              "mf_TovN_Softmax_OpEnv_Neon_run@246: Error: mf_TovN_Softmax_Neon_Outplace_Img_FL.\n");
}

}  // namespace
}  // namespace tov::nn
