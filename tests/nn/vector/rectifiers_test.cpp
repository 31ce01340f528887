/*
 * Runs the rectifying operators and dropout on small tensors and compares the results with plain
 * C++ formulas or numbers worked out by hand. A net gets its input, output and constants first,
 * then runs under the operator's number, and its result is read last. Besides values, the tests
 * pin down the status for element types and shapes that an operator doesn't take.
 */
#include "nn/vector/rectifiers.h"

#include "judge.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::noise;
using test::OneOperator;
using testing::ElementsAre;
using Floats = std::vector<float>;

TEST(Rectifiers, RunOnPaddedTensors) {
    const Dims dims{2, 3, 3, 3};
    const auto in = noise<float>(dims.count(), -8, 8);
    const Floats slopes{0.5f, -1, 2};
    OneOperator<ReLUOp> relu;
    OneOperator<ReLU6Op> relu6;
    OneOperator<PreluOp> prelu;
    relu.input(dims, in), relu6.input(dims, in), prelu.input(dims, in);
    relu.output<float>(dims), relu6.output<float>(dims), prelu.output<float>(dims);
    // One slope for each channel: -4 becomes -2 in channel 0, 4 in channel 1 and -8 in channel 2.
    prelu.constant({3}, slopes);
    ASSERT_EQ(relu.run(111), NetStatus::ok);
    ASSERT_EQ(relu6.run(261), NetStatus::ok);
    ASSERT_EQ(prelu.run(257), NetStatus::ok);
    const Floats a = relu.result<float>(), b = relu6.result<float>(), c = prelu.result<float>();
    for (size_t i = 0; i < in.size(); ++i) {
        EXPECT_EQ(a[i], std::max(in[i], 0.0f));
        EXPECT_EQ(b[i], std::min(std::max(in[i], 0.0f), 6.0f));
        // A plane has 9 values, so i / 9 counts planes across both pictures and % 3 turns that
        // into a channel: i = 30 lies in plane 3, which is channel 0 of the second picture.
        EXPECT_EQ(c[i], in[i] < 0 ? in[i] * slopes[i / 9 % 3] : in[i]);
    }
}

TEST(Rectifiers, RescaleBytes) {
    OneOperator<ReLUOp> relu;
    // 3 * 0.5 = 1.5 gives 2 and 255 * 0.5 = 127.5 gives 128, so a kernel that cuts fractions off
    // fails here.
    relu.input<uint8_t>({1, 1, 1, 4}, {0, 3, 200, 255}).scale = 0.5f;
    relu.output<uint8_t>({1, 1, 1, 4});
    ASSERT_EQ(relu.run(111), NetStatus::ok);
    EXPECT_THAT(relu.result<uint8_t>(), ElementsAre(0, 2, 100, 128));

    // Products of more than 32 bits: the brightest bytes stay bright.
    OneOperator<ReLUOp> bright;
    // 4 * 255 = 1020 has to stop at 255; its low byte alone would be 252.
    bright.input<uint8_t>({1, 1, 1, 2}, {1, 255}).scale = 4;
    bright.output<uint8_t>({1, 1, 1, 2});
    ASSERT_EQ(bright.run(111), NetStatus::ok);
    EXPECT_THAT(bright.result<uint8_t>(), ElementsAre(4, 255));

    OneOperator<PreluOp> prelu;
    // 1024 / 2^10 is a factor of 1 for values above the zero point, and slope 512 on the same
    // scale is one half: 90 lies 10 below 100 and comes out 5 below, as 95.
    prelu.op.multiplier = 1024;
    prelu.op.shift = 10;
    prelu.input<uint8_t>({1, 1, 1, 2}, {90, 110}).zero_point = 100;
    prelu.output<uint8_t>({1, 1, 1, 2}).zero_point = 100;
    prelu.constant<int32_t>({1}, {512});
    ASSERT_EQ(prelu.run(257), NetStatus::ok);
    EXPECT_THAT(prelu.result<uint8_t>(), ElementsAre(95, 110));
}

template <class T, class Op>
std::pair<NetStatus, T> runOn(OneOperator<Op> net, uint32_t id, T value) {
    net.input({}, std::vector<T>{value});
    net.template output<T>({});
    const NetStatus status = net.run(id);
    return {status, net.template result<T>()[0]};
}

TEST(Rectifiers, RefuseOrSkipOtherTypes) {
    // An ok status doesn't prove that a value was computed: ReLU accepts 32-bit integers, yet the
    // 5 doesn't reach the output.
    EXPECT_EQ(runOn(OneOperator<ReLUOp>(), 111, int32_t{5}),
              std::pair(NetStatus::ok, static_cast<int32_t>(0xA5A5A5A5)));
    EXPECT_EQ(runOn(OneOperator<ReLU6Op>(), 261, uint8_t{5}).first, NetStatus::unsupported);
    EXPECT_EQ(runOn(OneOperator<PreluOp>(), 257, int32_t{5}).first, NetStatus::unsupported);
    EXPECT_EQ(runOn(OneOperator<DropoutOp>(), 113, 5.0f), std::pair(NetStatus::ok, 5.0f));
    EXPECT_EQ(runOn(OneOperator<DropoutOp>(), 113, uint8_t{5}), std::pair(NetStatus::ok, uint8_t{5}));
}

TEST(Rectifiers, WantOneSlopeForEachChannel) {
    OneOperator<PreluOp> net;
    // Three slopes fit the output's channels but not the input's two.
    net.input<float>({1, 2, 1, 1}, {1, 2});
    net.output<float>({1, 3, 1, 1});
    net.constant<float>({3}, {1, 1, 1});
    EXPECT_EQ(net.run(257), NetStatus::invalid);
}

}  // namespace
}  // namespace tov::nn
