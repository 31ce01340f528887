#include <cmath>

#include "one_operator.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::noise;
using test::OneOperator;
using Floats = std::vector<float>;

TEST(ChannelMaxSelect, MarksEveryChannelWithTheMaximum) {
    OneOperator<TovChannelMaxSelectOp> floats, bytes;
    floats.input<float>({2, 2, 1, 2}, {-3, 5, -3, 6, 1, 2, 0, 3});
    floats.output<float>({2, 2, 1, 2});
    ASSERT_EQ(floats.run(464), NetStatus::ok);
    EXPECT_EQ(floats.result<float>(), (Floats{1, 0, 1, 1, 1, 0, 0, 1}));
    bytes.input<uint8_t>({1, 2, 1, 2}, {200, 5, 100, 5});
    bytes.output<uint8_t>({1, 2, 1, 2});
    ASSERT_EQ(bytes.run(465), NetStatus::ok);
    EXPECT_EQ(bytes.result<uint8_t>(), (std::vector<uint8_t>{255, 255, 0, 255}));
}

TEST(BilateralSlice, ReadsItsGridWhereTheGuideSays) {
    // Two cells deep, one coefficient and an offset. Only depth and x vary.
    OneOperator<BilateralSliceOp> net;
    net.op.has_offset = 1;
    net.op.grid_depth = 2, net.op.grid_h = 1, net.op.grid_w = 2;
    net.input<float>({1, 4, 1, 2}, {1, 3, 10, 30, 5, 7, 50, 70});
    net.input<float>({1, 1, 1, 4}, {0.25f, 0.75f, 0.5f, 0});
    net.input<float>({1, 1, 1, 4}, {2, 2, 0, 0});
    net.output<float>({1, 1, 1, 4});
    ASSERT_EQ(net.run(392), NetStatus::ok);
    // Columns lie at -1/4, 1/4, 3/4 and 5/4 of the way between the cells; beyond them the outer one counts.
    const Floats expected{2 * 1 + 10, 2 * 5.5f + 55, (25 + 65) / 2.0f, 30};
    for (size_t i = 0; i < 4; ++i) EXPECT_NEAR(net.result<float>()[i], expected[i], 0.02f) << i;
}

}  // namespace
}  // namespace tov::nn
