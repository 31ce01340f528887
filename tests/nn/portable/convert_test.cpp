/*
 * Checks the operators that change how numbers are represented: float to bytes and back, rounding
 * floats to a grid, and conversion between 8 and 16 bits. The tests use small literal vectors
 * whose values sit on ties, limits and zero, and compare exactly. Tensor scales and zero points
 * are set through the references returned when tensors are added, before the run.
 */
#include "one_operator.h"

namespace tov::nn {
namespace {

using test::OneOperator;
using Floats = std::vector<float>;

TEST(Convert, QuantizesAndBack) {
    OneOperator<QuantizeOp> there;
    there.input<float>({1, 1, 1, 5}, {1.25f, -1.25f, -100, 1000, 0});
    auto& out = there.output<uint8_t>({1, 1, 1, 5});
    out.scale = 0.5f, out.zero_point = 10;
    ASSERT_EQ(there.run(670), NetStatus::ok);
    // 1.25 / 0.5 = 2.5 becomes 3 and -2.5 becomes -3, so ties go away from zero; then 10 is added
    // and the result is held to 0..255.
    EXPECT_EQ(there.result<uint8_t>(), (std::vector<uint8_t>{13, 7, 0, 255, 10}));

    OneOperator<DequantOp> back;
    auto& in = back.input<uint8_t>({1, 1, 1, 3}, {13, 10, 0});
    in.scale = 0.5f, in.zero_point = 10;
    back.output<float>({1, 1, 1, 3});
    ASSERT_EQ(back.run(42), NetStatus::ok);
    EXPECT_EQ(back.result<float>(), (Floats{1.5f, 0, -5}));
}

TEST(Convert, SnapsToAGrid) {
    struct Case {
        uint32_t narrow;
        float min, max;
        Floats in, out;
    };
    for (const Case& c : {Case{0, 0, 255, {0, 3, 255.6f, -4, 2.5f}, {0, 3, 255, 0, 3}},
                          Case{1, -127, 127, {-300, -0.4f, 127}, {-127, 0, 127}},
                          // The zero goes onto the grid, and the range with it.
                          Case{0, -0.4f, 254.6f, {-0.4f, 254.6f, 300}, {0, 255, 255}}}) {
        OneOperator<FakeQuantOp> net;
        net.op.num_bits = 8;
        net.op.narrow_range = c.narrow;
        net.op.min = c.min, net.op.max = c.max;
        const int n = static_cast<int>(c.in.size());
        net.input<float>({1, 1, 1, n}, c.in);
        net.output<float>({1, 1, 1, n});
        ASSERT_EQ(net.run(241), NetStatus::ok);
        EXPECT_EQ(net.result<float>(), c.out) << c.min;
    }
    // No min or max is set here, and the run has to report invalid.
    OneOperator<FakeQuantOp> empty;
    empty.op.num_bits = 8;
    empty.input<float>({}, {1});
    empty.output<float>({});
    EXPECT_EQ(empty.run(241), NetStatus::invalid);
}

TEST(Convert, WidensAndNarrowsIntegers) {
    OneOperator<DataTypeConvertOp> wide, narrow, wrong;
    wide.input<uint8_t>({1, 1, 1, 3}, {0, 1, 255});
    wide.output<uint16_t>({1, 1, 1, 3});
    ASSERT_EQ(wide.run(637), NetStatus::ok);
    // Widening multiplies by 257, so 255 reaches 65535 exactly.
    EXPECT_EQ(wide.result<uint16_t>(), (std::vector<uint16_t>{0, 257, 65535}));
    narrow.op.convert_kind = 1;
    narrow.input<uint16_t>({1, 1, 1, 5}, {65535, 257, 256, 0, 514});
    narrow.output<uint8_t>({1, 1, 1, 5});
    ASSERT_EQ(narrow.run(637), NetStatus::ok);
    // Narrowing divides by 257 and drops the rest: 256 gives 0, where taking the high byte would
    // give 1.
    EXPECT_EQ(narrow.result<uint8_t>(), (std::vector<uint8_t>{255, 1, 0, 0, 2}));
    wrong.op.convert_kind = 1;
    wrong.input<uint8_t>({}, {1});
    wrong.output<uint16_t>({});
    EXPECT_EQ(wrong.run(637), NetStatus::invalid);
}

}  // namespace
}  // namespace tov::nn
