/*
 * Checks the operators that merge several inputs into one output: EltwiseOp as class 47 for floats
 * and 48 for integers, AxpyOp as 325 and 326, and EqualSelectOp as 461. Inputs are added to the
 * network in the order the operator takes them, which matters for differences, quotients and
 * scales. The float cases sit in a table of exact results, while the integer ones work with zero
 * points, multipliers and a shift.
 */
#include <limits>

#include "one_operator.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::OneOperator;
using Floats = std::vector<float>;

// The maximum of a single input has this as its floor, negated: minus infinity comes out as the
// lowest finite float.
constexpr float kMost = std::numeric_limits<float>::max();

struct Input {
    Dims dims;
    Floats values;
};

struct Case {
    const char* name;
    uint32_t operation;
    std::vector<Input> inputs;
    Dims out;
    Floats result;
    // Applied to the combined value: 0 leaves it alone, 1 cuts off below 0, and 2 also cuts off
    // above 6.
    uint32_t activation = 0;
};

// Has to stand above kCases, which copies these while it is initialised, in order of definition.
const Dims kRow{1, 1, 1, 3}, kTwo{1, 2, 1, 2}, kValues{1, 2, 1, 1}, kBatch{2, 1, 1, 2}, kOne{};

// The smaller input is stretched in two ways. A single value for each channel covers that
// channel's pixels, in the first image only: in the batch case 10 is added to 1 and 2, and the 100
// never enters. An input with fewer channels serves neighbours in blocks, not in turn: with 2
// channels against 4, channels 0 and 1 both take {1, 10}, giving 1, 20, 3, 40, and channels 2 and
// 3 both take {2, 20}.
const Case kCases[] = {
    {"sum of three", 1, {{kRow, {1, 2, 3}}, {kRow, {10, 20, 30}}, {kRow, {-5, -40, 0}}}, kRow, {6, -18, 33}},
    {"product", 0, {{kRow, {1, 2, 3}}, {kRow, {10, 20, 30}}}, kRow, {10, 40, 90}},
    {"product by its other number", 3, {{kRow, {1, 2, 3}}, {kRow, {10, 20, 30}}}, kRow, {10, 40, 90}},
    {"maximum", 2, {{kRow, {1, 50, 3}}, {kRow, {10, 20, 30}}}, kRow, {10, 50, 30}},
    {"minimum", 4, {{kRow, {1, 50, 3}}, {kRow, {10, 20, 30}}}, kRow, {1, 20, 3}},
    {"difference", 5, {{kRow, {1, 2, 3}}, {kRow, {10, 20, 30}}}, kRow, {-9, -18, -27}},
    {"quotient", 6, {{kRow, {1, 2, 3}}, {kRow, {2, 4, 8}}}, kRow, {0.5f, 0.5f, 0.375f}},
    {"sum of one is a copy", 1, {{kRow, {1, 2, 3}}}, kRow, {1, 2, 3}},
    {"maximum of one has a floor",
     2,
     {{kRow, {-std::numeric_limits<float>::infinity(), 2, 3}}},
     kRow,
     {-kMost, 2, 3}},
    {"a value for each channel", 0, {{kTwo, {1, 2, 3, 4}}, {kValues, {10, 100}}}, kTwo, {10, 20, 300, 400}},
    {"a value in the first image only",
     1,
     {{kBatch, {1, 2, 3, 4}}, {{2, 1, 1, 1}, {10, 100}}},
     kBatch,
     {11, 12, 3, 4}},
    {"quotient by channel", 6, {{kTwo, {1, 2, 3, 4}}, {kValues, {2, 4}}}, kTwo, {0.5f, 1, 0.75f, 1}},
    {"fewer channels repeat",
     0,
     {{{1, 4, 1, 2}, {1, 2, 3, 4, 5, 6, 7, 8}}, {kTwo, {1, 10, 2, 20}}},
     {1, 4, 1, 2},
     {1, 20, 3, 40, 10, 120, 14, 160}},
    {"quotient with repeated channels",
     6,
     {{{1, 2, 1, 2}, {8, 8, 4, 4}}, {{1, 1, 1, 2}, {2, 4}}},
     kTwo,
     {4, 2, 2, 1}},
    {"ReLU", 1, {{kRow, {-1, 2, 8}}}, kRow, {0, 2, 8}, 1},
    {"ReLU6", 1, {{kRow, {-1, 2, 8}}}, kRow, {0, 2, 6}, 2},
    {"volumes",
     1,
     {{{1, 1, 1, 2, 2}, {1, 2, 3, 4}}, {{1, 1, 1, 2, 2}, {1, 1, 1, 1}}},
     {1, 1, 1, 2, 2},
     {2, 3, 4, 5}},
};

TEST(Eltwise, CombinesFloats) {
    for (const Case& c : kCases) {
        OneOperator<EltwiseOp> net;
        net.op.operation = c.operation;
        net.op.activation = c.activation;
        for (const Input& in : c.inputs) net.input(in.dims, in.values);
        net.output<float>(c.out);
        ASSERT_EQ(net.run(47), NetStatus::ok) << c.name;
        // Exact comparison works because the inputs and results are small integers or fractions
        // such as 0.375 that a float holds exactly.
        EXPECT_EQ(net.result<float>(), c.result) << c.name;
    }
}

TEST(Eltwise, CombinesOneInputWithConstants) {
    for (const auto& [operation, out] : {std::pair{0u, Floats{10, -20, 150, 200}},
                                         {1u, {11, 8, 53, 54}},
                                         {2u, {10, 10, 50, 50}},
                                         {4u, {1, -2, 3, 4}}}) {
        OneOperator<EltwiseOp> net;
        net.op.operation = operation;
        net.input<float>(kTwo, {1, -2, 3, 4});
        // One constant for each channel: 10 goes with 1 and -2, 50 with 3 and 4. The sum is
        // therefore 11, 8, 53, 54.
        net.constant<float>({1, 2}, {10, 50});
        net.output<float>(kTwo);
        ASSERT_EQ(net.run(47), NetStatus::ok);
        EXPECT_EQ(net.result<float>(), out) << operation;
    }
}

TEST(Eltwise, RefusesInputsThatDoNotFit) {
    struct Refused {
        uint32_t operation;
        std::vector<Dims> inputs;
        NetStatus status;
    };
    // Product and difference need a second input when there are no constants, a quotient takes no
    // third, and 7 is no operation. A second input may have neither another width nor more
    // channels than the first.
    for (const Refused& r :
         {Refused{0, {kRow}, NetStatus::unsupported}, Refused{5, {kRow}, NetStatus::unsupported},
          Refused{6, {kRow, kRow, kRow}, NetStatus::unsupported},
          Refused{7, {kRow, kRow}, NetStatus::unsupported},
          Refused{1, {kRow, {1, 1, 1, 2}}, NetStatus::badShape},
          Refused{1, {kRow, {1, 3, 1, 1}}, NetStatus::badShape}}) {
        OneOperator<EltwiseOp> net;
        net.op.operation = r.operation;
        for (const Dims& d : r.inputs) net.input(d, test::noise<float>(d.count(), 0, 1));
        net.output<float>(kRow);
        EXPECT_EQ(net.run(47), r.status) << r.operation;
    }
}

template <class T>
void expectIntegers(uint32_t operation, std::initializer_list<int32_t> multipliers,
                    const std::vector<T>& out) {
    OneOperator<EltwiseOp> net;
    net.op.operation = operation;
    net.op.shift = 4;
    // A sum has a multiplier for each input, a product just one. With a shift of 4, 16 stands for
    // 1 and 8 for a half.
    std::copy(multipliers.begin(), multipliers.end(), net.op.multipliers);
    // The numbers fit a byte, so both types share them and differ only where the result saturates.
    net.input<T>({1, 2, 1, 2}, {10, 20, 30, 200}).zero_point = 10;
    if (operation == 1) {
        net.input<T>({1, 2, 1, 2}, {5, 6, 7, 250}).zero_point = 5;
    } else {
        // The product takes one value for each channel, 1 and 3 above the zero point. The last
        // pixel is 190 * 3 + 3 = 573, which a byte cuts to 255.
        net.input<T>({1, 2, 1, 1}, {6, 8}).zero_point = 5;
    }
    net.output<T>({1, 2, 1, 2}).zero_point = 3;
    ASSERT_EQ(net.run(48), NetStatus::ok);
    EXPECT_EQ(net.result<T>(), out);
}

TEST(Eltwise, CombinesIntegers) {
    // (x - 10) + (y - 5) / 2, rounded up at a half, above a zero of 3
    expectIntegers<uint8_t>(1, {16, 8}, {3, 14, 24, 255});
    expectIntegers<uint16_t>(1, {16, 8}, {3, 14, 24, 316});
    expectIntegers<uint8_t>(0, {16}, {3, 13, 63, 255});
    expectIntegers<uint16_t>(3, {16}, {3, 13, 63, 573});

    OneOperator<EltwiseOp> net;
    net.op.operation = 2;
    // Class 48 refuses operation 2, the maximum, which class 47 takes for floats.
    net.input<uint8_t>({}, {1});
    net.output<uint8_t>({});
    EXPECT_EQ(net.run(48), NetStatus::unsupported);
}

TEST(Axpy, ScalesChannelsAndAdds) {
    for (const bool add : {false, true}) {
        OneOperator<AxpyOp> net;
        net.op.activation = 1;
        // The first input scales, one value for each image, and here the second image does get its
        // own: -3 * 3 + 30 = 21, while -3 * 4 + 3 is negative and ends at 0.
        net.input<float>({2, 1, 1, 1}, {2, -3});
        net.input<float>({2, 1, 1, 2}, {1, 2, 3, 4});
        if (add) net.input<float>({2, 1, 1, 2}, {10, 20, 30, 3});
        net.output<float>({2, 1, 1, 2});
        ASSERT_EQ(net.run(325), NetStatus::ok);
        EXPECT_EQ(net.result<float>(), add ? (Floats{12, 24, 21, 0}) : (Floats{2, 4, 0, 0}));
    }
    OneOperator<AxpyOp> one;
    one.input<float>({}, {1});
    one.output<float>({});
    EXPECT_EQ(one.run(325), NetStatus::invalid);
}

TEST(Axpy, OfBytes) {
    OneOperator<AxpyOp> net;
    // The first multiplier belongs to the product, the second to the added input. The middle pixel
    // is 2 * 1 * 8 / 16 + (0 - 7) * 16 / 16 = -6, which is 14 above the zero point of 20; the last
    // would be 518 and saturates.
    net.op.multiplier = 8, net.op.multiplier2 = 16, net.op.shift = 4;
    net.input<uint8_t>({1, 1, 1, 1}, {12}).zero_point = 10;
    net.input<uint8_t>({1, 1, 1, 3}, {5, 6, 255}).zero_point = 5;
    net.input<uint8_t>({1, 1, 1, 3}, {7, 0, 255}).zero_point = 7;
    net.output<uint8_t>({1, 1, 1, 3}).zero_point = 20;
    ASSERT_EQ(net.run(326), NetStatus::ok);
    EXPECT_EQ(net.result<uint8_t>(), (std::vector<uint8_t>{20, 14, 255}));
}

TEST(EqualSelect, KeepsWhatBothInputsSay) {
    OneOperator<EqualSelectOp> net;
    net.input<float>({1, 1, 1, 3}, {1, 2, 3});
    net.input<float>({1, 1, 1, 3}, {1, 5, 3});
    net.output<float>({1, 1, 1, 3});
    ASSERT_EQ(net.run(461), NetStatus::ok);
    // Where the inputs differ, as 2 and 5 do, the output is 0.
    EXPECT_EQ(net.result<float>(), (Floats{1, 0, 3}));
}

}  // namespace
}  // namespace tov::nn
