/*
 * Runs activation operators one at a time, each in its own small harness, and compares the results
 * with values worked out by hand. A test sets the operator's parameters, adds input, constants and
 * output, calls `run` with a numeric id, and reads the result only after that. The id matters as
 * well as the operator: `ReLUOp` answers the same integer input differently under 18 and 19.
 * Floats are checked for exact limits, bytes and 16-bit values for rescaling, rounding, saturation
 * and table lookup, and mismatched types for their status.
 */
#include <cmath>
#include <limits>

#include "one_operator.h"

namespace tov::nn {
namespace {

using test::OneOperator;

constexpr float kInfinity = std::numeric_limits<float>::infinity();

/// Runs an operator over one row.
template <class Op, class T>
std::vector<T> row(OneOperator<Op>& net, uint32_t id, const std::vector<T>& in) {
    const int n = static_cast<int>(in.size());
    net.template input<T>({1, 1, 1, n}, in);
    net.template output<T>({1, 1, 1, n});
    // This has to be an EXPECT: the fatal ASSERT macros return without a value, which a function
    // returning a vector can't do.
    EXPECT_EQ(net.run(id), NetStatus::ok);
    return net.template result<T>();
}

TEST(Activations, OfFloats) {
    using Floats = std::vector<float>;
    OneOperator<ReLUOp> relu;
    relu.op.negative_slope = 0.1f;
    EXPECT_EQ(row(relu, 18, Floats{-5, 0, 3}), (Floats{-5 * 0.1f, 0, 3}));
    OneOperator<ReLU6Op> relu6;
    const Floats six = row(relu6, 205, Floats{-1, -0.0f, 3, 7.5f});
    EXPECT_EQ(six, (Floats{0, 0, 3, 6}));
    // Negative zero equals zero, so the comparison above can't tell them apart; only the sign bit
    // shows that -0.0 came through unchanged.
    EXPECT_TRUE(std::signbit(six[1]));
    OneOperator<SigmoidOp> sigmoid;
    EXPECT_EQ(row(sigmoid, 39, Floats{-1000, 0, 1000}), (Floats{0, 0.5f, 1}));
    // Both would overflow if they were computed as they are written down.
    OneOperator<TanhOp> tanh;
    EXPECT_EQ(row(tanh, 295, Floats{-800, 0, 800}), (Floats{-1, 0, 1}));
    OneOperator<SoftPlusOp> softPlus;
    EXPECT_EQ(row(softPlus, 314, Floats{-800, 0, 800}), (Floats{0, std::log(2.0f), 800}));
    OneOperator<HardSwishOp> hardSwish;
    // -3 and 3 are the corners where the gate reaches 0 and 1. Between them 1 gives 1 * (1 + 3) /
    // 6.
    EXPECT_EQ(row(hardSwish, 344, Floats{-4, -3, 1, 3, 5}), (Floats{0, 0, 4.0f / 6, 3, 5}));
}

TEST(Activations, OfMath) {
    const std::vector<float> in{0.25f, 4};
    // The first element names its type so that the list's type can be deduced; the bare braces
    // after it then convert to the same pair.
    for (const auto& [operation, out] : {std::pair{0u, std::vector<float>{std::exp(0.25f), std::exp(4.0f)}},
                                         {1u, {std::log(0.25f), std::log(4.0f)}},
                                         {2u, {-0.25f, -4}},
                                         {3u, {0.5f, 2}}}) {
        OneOperator<MathOp> net;
        net.op.operation = operation;
        const std::vector<float> result = row(net, 305, in);
        for (size_t i = 0; i < 2; ++i) EXPECT_FLOAT_EQ(result[i], out[i]) << operation;
    }
    OneOperator<MathOp> net;
    net.op.operation = 4;
    net.input<float>({}, {1});
    net.output<float>({});
    EXPECT_EQ(net.run(305), NetStatus::unsupported);
}

TEST(Activations, WithConstantsOfEachChannel) {
    // Values are stored channel by channel within a batch, two per channel here. So -1, 2, 5 and
    // -6 take the first constant of each pair below, and the others the second.
    const test::Dims dims{2, 2, 1, 2};
    const std::vector<float> in{-1, 2, -3, 4, 5, -6, 7, -8};
    OneOperator<PreluOp> prelu;
    prelu.input(dims, in);
    prelu.constant<float>({1, 2}, {0.5f, 2});
    prelu.output<float>(dims);
    ASSERT_EQ(prelu.run(50), NetStatus::ok);
    EXPECT_EQ(prelu.result<float>(), (std::vector<float>{-0.5f, 2, -6, 4, 5, -3, 7, -16}));

    OneOperator<MulOp> mul;
    mul.input(dims, in);
    mul.constant<float>({1, 2}, {2, 3});
    mul.output<float>(dims);
    ASSERT_EQ(mul.run(184), NetStatus::ok);
    EXPECT_EQ(mul.result<float>(), (std::vector<float>{-2, 4, -9, 12, 10, -12, 21, -24}));

    for (const uint32_t layout : {2u, 0u}) {
        OneOperator<ClampOp> clamp;
        clamp.input(dims, in);
        // Upper bounds go in first, then lower ones, giving [0, 3] for the first channel and [-2,
        // 6] for the second.
        clamp.constant<float>({1, 2}, {3, 6}).layout = layout;
        clamp.constant<float>({1, 2}, {0, -2});
        clamp.output<float>(dims);
        ASSERT_EQ(clamp.run(298), NetStatus::ok);
        // Bounds that aren't a vector are ignored, and so is the whole operator.
        if (layout == 2) {
            EXPECT_EQ(clamp.result<float>(), (std::vector<float>{0, 2, -2, 4, 3, 0, 6, -2}));
        } else {
            // Element 1 is 2 and lies within its bounds, so clamping and plain copying would both
            // yield 2. Any other value shows that nothing was written.
            EXPECT_NE(clamp.result<float>()[1], 2);
        }
    }
}

TEST(Activations, GmanAddsUpItsHinges) {
    // Each of the two channels owns 16 consecutive hinges, so indices 0 and 15 are the ends of the
    // first channel's run and 16 starts the second's. A slope of 0 adds nothing.
    std::vector<float> slopes(32, 0), points(32, 0);
    slopes[0] = 2, points[0] = 1;     // 2 max(x - 1, 0)
    slopes[15] = -1, points[15] = 2;  // - max(x - 2, 0)
    slopes[16] = 1, points[16] = -kInfinity;
    points[16] = -1;
    OneOperator<GmanOp> net;
    net.input<float>({1, 2, 1, 2}, {0, 5, 0, -3});
    net.constant<float>({1, 32}, slopes);
    net.constant<float>({1, 32}, points);
    net.output<float>({1, 2, 1, 2});
    ASSERT_EQ(net.run(381), NetStatus::ok);
    // For 5 the first channel gives 2 * 4 - 3 = 5. The second computes max(x + 1, 0), so 0 becomes
    // 1 and -3 becomes 0.
    EXPECT_EQ(net.result<float>(), (std::vector<float>{0, 8 - 3, 1, 0}));
}

TEST(Activations, ReluOfBytesChangesScaleAndZero) {
    struct Case {
        float scaleIn, scaleOut;
        int zeroIn, zeroOut;
        std::vector<uint8_t> in, out;
    };
    // In the second case 13 is 3 steps above zero, or 1.5 output steps, and 21.5 becomes 22. 255
    // lands on 142.5 and becomes 143, so ties go up, not to even. In the third, 32 * 8 = 256
    // saturates at 255.
    for (const Case& c : {Case{1, 1, 100, 100, {0, 99, 100, 101, 255}, {100, 100, 100, 101, 255}},
                          Case{0.5f, 1, 10, 20, {9, 10, 13, 255}, {20, 20, 22, 143}},
                          // a product beyond 32 bits
                          Case{8, 1, 0, 0, {0, 1, 31, 32, 255}, {0, 8, 248, 255, 255}}}) {
        OneOperator<ReLUOp> net;
        const int n = static_cast<int>(c.in.size());
        auto& in = net.input<uint8_t>({1, 1, 1, n}, c.in);
        auto& out = net.output<uint8_t>({1, 1, 1, n});
        in.scale = c.scaleIn, in.zero_point = c.zeroIn;
        out.scale = c.scaleOut, out.zero_point = c.zeroOut;
        ASSERT_EQ(net.run(19), NetStatus::ok);
        EXPECT_EQ(net.result<uint8_t>(), c.out);
    }
}

template <class T>
void expectPreluOfIntegers(const std::vector<T>& in, const std::vector<T>& out) {
    OneOperator<PreluOp> net;
    // Above the zero point the factor is 512 / 2^8 = 2, so 110 becomes 10 * 2 + 50 = 70. Below it
    // the channel's constant replaces 512: 90 gives -10 * 128 / 256 + 50 = 45 in the first channel
    // and 60 in the second.
    net.op.multiplier = 512;
    net.op.shift = 8;
    net.input<T>({1, 2, 1, 2}, in).zero_point = 100;
    net.constant<int32_t>({1, 2}, {128, -256});
    net.output<T>({1, 2, 1, 2}).zero_point = 50;
    ASSERT_EQ(net.run(51), NetStatus::ok);
    EXPECT_EQ(net.result<T>(), out);
}

TEST(Activations, PreluOfIntegersHasAMultiplierForEachSide) {
    expectPreluOfIntegers<uint8_t>({110, 90, 90, 255}, {70, 45, 60, 255});
    // 255 gives 155 * 2 + 50 = 360, which fits 16 bits but saturates in the byte run above.
    expectPreluOfIntegers<uint16_t>({110, 90, 90, 255}, {70, 45, 60, 360});
}

TEST(Activations, IntegersAreLookedUp) {
    OneOperator<SigmoidOp> sigmoid;
    // The byte table is part of the operator, while the 16-bit one below is passed as a constant.
    // Both tests hit the last entry.
    sigmoid.op.lut[3] = 7, sigmoid.op.lut[255] = 9;
    EXPECT_EQ(row(sigmoid, 40, std::vector<uint8_t>{3, 255, 0}), (std::vector<uint8_t>{7, 9, 0}));

    std::vector<uint16_t> table(65536);
    table[3] = 700, table[65535] = 900;
    OneOperator<TanhOp> tanh;
    tanh.constant<uint16_t>({1, 1, 1, 65536}, table);
    EXPECT_EQ(row(tanh, 452, std::vector<uint16_t>{3, 65535, 0}), (std::vector<uint16_t>{700, 900, 0}));
}

TEST(Activations, HardSwishOfBytes) {
    // One step is 1/16; the gate is x / 6 + 1/2.
    OneOperator<HardSwishOp> net;
    net.op.shift = 12;
    net.op.multiplier = 1 << 12;
    // Integer division leaves 42. For 144, 16 steps up, the gate is (16 * 42 + 2048) / 4096, about
    // 0.664, and 10.6 steps round to 11, hence 139.
    net.op.multiplier2 = (1 << 12) / 16 / 6;
    net.input<uint8_t>({1, 1, 1, 5}, {128, 128 - 48, 128 + 16, 128 + 48, 255}).zero_point = 128;
    net.output<uint8_t>({1, 1, 1, 5}).zero_point = 128;
    ASSERT_EQ(net.run(382), NetStatus::ok);
    EXPECT_EQ(net.result<uint8_t>(), (std::vector<uint8_t>{128, 128, 139, 176, 255}));
}

TEST(Activations, AnswerToOtherTypesAsNetworksExpect) {
    // Even when the status is ok, a type mismatch must leave the output's fill pattern in place.
    // Comparing bytes checks the exact bits.
    const auto status = [](auto op, uint32_t id) {
        OneOperator<decltype(op)> net;
        net.template input<int32_t>({}, {1});
        net.template output<float>({});
        const NetStatus s = net.run(id);
        const uint32_t untouched = 0xA5A5A5A5u;
        const float result = net.template result<float>()[0];
        EXPECT_EQ(std::memcmp(&result, &untouched, sizeof result), 0);
        return s;
    };
    EXPECT_EQ(status(ReLUOp{}, 18), NetStatus::invalid);
    EXPECT_EQ(status(HardSwishOp{}, 344), NetStatus::invalid);
    EXPECT_EQ(status(ReLU6Op{}, 205), NetStatus::ok);
    EXPECT_EQ(status(TanhOp{}, 295), NetStatus::ok);
    EXPECT_EQ(status(SoftPlusOp{}, 314), NetStatus::ok);
    EXPECT_EQ(status(ReLUOp{}, 19), NetStatus::ok);
    EXPECT_EQ(status(SigmoidOp{}, 40), NetStatus::invalid);
}

}  // namespace
}  // namespace tov::nn
