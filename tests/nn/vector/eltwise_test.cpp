/*
 * Tests the operator that combines several tensors element by element into their product, sum or
 * maximum. For floats, a table of cases is run and compared with a plain fold over the inputs,
 * where seen() finds the element that a smaller input contributes. Bytes are compared with results
 * worked out by hand, since their zero points and clipping matter. The last test lists
 * combinations that must be refused and the status of each.
 */
#include "nn/vector/eltwise.h"

#include "judge.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::noise;
using test::OneOperator;
using testing::ElementsAre;
using Floats = std::vector<float>;

constexpr uint32_t kId = 131;

// One row of the table: fold combines two numbers just as the operation should, and is applied
// from the first input to the last.
struct Case {
    const char* name;
    uint32_t operation;
    std::vector<Dims> inputs;
    float (*fold)(float, float);
};

const Dims kSize{2, 4, 3, 3}, kGate{2, 4, 1, 1};
float multiply(float a, float b) { return a * b; }
float add(float a, float b) { return a + b; }
float greater(float a, float b) { return std::max(a, b); }

// The output has kSize in every case, so smaller inputs must be stretched to it, even when they
// come first. The product goes by two numbers, and the second is tried with three factors.
const Case kCases[] = {
    {"product", TOVN_ELTWISEMETHOD_PROD, {kSize, kSize}, multiply},
    {"three factors", kEltwiseProductToo, {kSize, kSize, kSize}, multiply},
    {"gate behind", TOVN_ELTWISEMETHOD_PROD, {kSize, kGate}, multiply},
    {"gate in front", TOVN_ELTWISEMETHOD_PROD, {kGate, kSize, kSize}, multiply},
    {"one channel for all", TOVN_ELTWISEMETHOD_PROD, {kSize, {2, 1, 3, 3}}, multiply},
    {"channels in a row", TOVN_ELTWISEMETHOD_PROD, {{2, 2, 3, 3}, kSize}, multiply},
    {"one number for all", TOVN_ELTWISEMETHOD_PROD, {{2, 1, 1, 1}, kSize}, multiply},
    {"sum", TOVN_ELTWISEMETHOD_SUM, {kSize, kSize}, add},
    {"sum with one pixel", TOVN_ELTWISEMETHOD_SUM, {kSize, kSize, kGate}, add},
    {"greatest", TOVN_ELTWISEMETHOD_MAX, {kSize, kSize, kSize}, greater},
};

/// The element of an input that output element (n, c, i) sees.
float seen(const Dims& d, const Floats& in, int n, int c, int i) {
    // Each input channel serves kSize.c / d.c neighbouring output channels, so d.c must divide 4:
    // with 2 channels, outputs 0 and 1 see channel 0, outputs 2 and 3 see channel 1. The remainder
    // maps every pixel to the only one of a 1 x 1 plane and changes nothing for a full plane.
    const int channel = c / (kSize.c / d.c), pixels = d.h * d.w;
    return in[static_cast<size_t>((n * d.c + channel) * pixels + i % pixels)];
}

TEST(Eltwise, CombinesFloats) {
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.name);
        OneOperator<EltwiseOp> net;
        net.op.operation = test.operation;
        std::vector<Floats> in;
        for (const Dims& d : test.inputs) {
            // The last argument differs for each input.
            in.push_back(noise<float>(d.count(), -2, 2, static_cast<uint32_t>(in.size() + 1)));
            net.input(d, in.back());
        }
        net.output<float>(kSize);
        ASSERT_EQ(net.run(kId), NetStatus::ok);
        Floats expected;
        for (int n = 0; n < kSize.n; ++n)
            for (int c = 0; c < kSize.c; ++c)
                for (int i = 0; i < 9; ++i) {
                    // The order of the fold matters because the results are compared exactly, and
                    // products of three floats may round differently in another order.
                    float x = seen(test.inputs[0], in[0], n, c, i);
                    for (size_t k = 1; k < in.size(); ++k)
                        x = test.fold(x, seen(test.inputs[k], in[k], n, c, i));
                    expected.push_back(x);
                }
        EXPECT_EQ(net.result<float>(), expected);
    }
}

TEST(Eltwise, TakesConstantsAndActivates) {
    for (const uint32_t operation : {TOVN_ELTWISEMETHOD_PROD, TOVN_ELTWISEMETHOD_SUM}) {
        OneOperator<EltwiseOp> net;
        net.op.operation = operation;
        net.op.activation = 2;
        net.input<float>({1, 2, 1, 2}, {1, 2, 3, 4});
        // The constant has one number per channel: 3 for the first two elements, -3 for the
        // others. Products of -9 and -12 become 0 through the activation, while the sums 3 - 3 and
        // 4 - 3 pass unchanged.
        net.constant<float>({2}, {3, -3});
        net.output<float>({1, 2, 1, 2});
        ASSERT_EQ(net.run(kId), NetStatus::ok);
        if (operation == TOVN_ELTWISEMETHOD_SUM) {
            EXPECT_THAT(net.result<float>(), ElementsAre(4, 5, 0, 1));
        } else {
            EXPECT_THAT(net.result<float>(), ElementsAre(3, 6, 0, 0));
        }
    }
}

// Combines rows of three bytes, or single bytes that serve all three, with the same zero point for
// inputs and output.
std::vector<uint8_t> combineBytes(uint32_t operation, std::vector<std::vector<uint8_t>> in, int zero) {
    OneOperator<EltwiseOp> net;
    net.op.operation = operation;
    net.op.shift = 22;
    const Dims size{1, 1, 1, 3};
    for (size_t i = 0; i < in.size(); ++i) {
        // A multiplier of 1 << 22 with a shift of 22 is a factor of one, so expected values need
        // no scaling.
        net.op.multipliers[i] = 1 << 22;
        net.input(in[i].size() == 1 ? Dims{} : size, in[i]).zero_point = zero;
    }
    net.output<uint8_t>(size).zero_point = zero;
    EXPECT_EQ(net.run(kId), NetStatus::ok);
    return net.result<uint8_t>();
}

TEST(Eltwise, CombinesBytes) {
    // 200 + 100 exceeds a byte and stops at 255.
    EXPECT_THAT(combineBytes(TOVN_ELTWISEMETHOD_SUM, {{100, 200, 3}, {100, 100, 4}}, 0),
                ElementsAre(200, 255, 7));
    // With a zero of 10 the first elements stand for 1, 2 and 3; their sum 6 is stored as 16. The
    // second ones give -1 + 0 - 2 = -3, stored as 7.
    EXPECT_THAT(combineBytes(TOVN_ELTWISEMETHOD_SUM, {{11, 9, 10}, {12, 10, 10}, {13, 8, 10}}, 10),
                ElementsAre(16, 7, 10));
    // Products too are taken after removing the zero: 1 * 3, 2 * 4 and -1 * 5 are stored as 13, 18
    // and 5.
    EXPECT_THAT(combineBytes(TOVN_ELTWISEMETHOD_PROD, {{11, 12, 9}, {13, 14, 15}}, 10),
                ElementsAre(13, 18, 5));
    EXPECT_THAT(combineBytes(TOVN_ELTWISEMETHOD_PROD, {{11, 12, 9}, {13}}, 10), ElementsAre(13, 16, 7));
    EXPECT_THAT(combineBytes(TOVN_ELTWISEMETHOD_PROD, {{12}, {11, 12, 9}, {13, 13, 13}}, 10),
                ElementsAre(16, 22, 4));
}

TEST(Eltwise, RefusesWhatItCannotCombine) {
    struct Refused {
        uint32_t operation, activation;
        std::vector<Dims> inputs;
        NetStatus status;
    };
    // In order: a single input for each operation, an unknown operation, an unknown activation, a
    // narrower plane, a smaller batch, and 21 inputs, which are too many. Only the unknown
    // operation counts as unsupported.
    for (const Refused& r : {
             Refused{TOVN_ELTWISEMETHOD_SUM, 0, {kSize}, NetStatus::invalid},
             Refused{TOVN_ELTWISEMETHOD_PROD, 0, {kSize}, NetStatus::invalid},
             Refused{TOVN_ELTWISEMETHOD_MAX, 0, {kSize}, NetStatus::invalid},
             Refused{4, 0, {kSize, kSize}, NetStatus::unsupported},
             Refused{TOVN_ELTWISEMETHOD_SUM, 4, {kSize, kSize}, NetStatus::invalid},
             Refused{TOVN_ELTWISEMETHOD_SUM, 0, {kSize, {2, 4, 3, 2}}, NetStatus::invalid},
             Refused{TOVN_ELTWISEMETHOD_SUM, 0, {kSize, {1, 4, 3, 3}}, NetStatus::invalid},
             Refused{TOVN_ELTWISEMETHOD_SUM, 0, std::vector<Dims>(21, kSize), NetStatus::invalid},
         }) {
        OneOperator<EltwiseOp> net;
        net.op.operation = r.operation;
        net.op.activation = r.activation;
        for (const Dims& d : r.inputs) net.input(d, noise<float>(d.count(), 0, 1));
        net.output<float>(kSize);
        EXPECT_EQ(net.run(kId), r.status) << r.operation << ", " << r.inputs.size();
    }
}

}  // namespace
}  // namespace tov::nn
