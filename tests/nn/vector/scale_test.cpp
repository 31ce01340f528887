/*
 * Multiplies a tensor by factors and adds offsets, for floats with one pair for each channel or
 * one constant for both roles, and for bytes in fixed point. The order of the constants matters:
 * factors come first, offsets second. Expected values are small enough to follow by hand.
 */
#include "nn/vector/scale.h"

#include "judge.h"
#include "support/captured_log.h"

namespace tov::nn {
namespace {

using test::OneOperator;
using testing::Each;
using testing::ElementsAre;

constexpr uint32_t kId = 408;

TEST(VectorScale, ScalesEachChannel) {
    OneOperator<ScaleOp> net;
    // Cuts negative results to 0: the first value is 1 * 2 - 3 = -1 and comes out as 0. The second
    // channel gives 3 * -1 + 10 = 7 and 4 * -1 + 10 = 6.
    net.op.activation = 1;
    net.input<float>({1, 2, 1, 2}, {1, 2, 3, 4});
    net.constant<float>({2}, {2, -1}).layout = 2;
    net.constant<float>({2}, {-3, 10});
    net.output<float>({1, 2, 1, 2});
    ASSERT_EQ(net.run(kId), NetStatus::ok);
    EXPECT_THAT(net.result<float>(), ElementsAre(0, 1, 7, 6));
}

TEST(VectorScale, TakesOneConstantForBoth) {
    OneOperator<ScaleOp> net;
    net.input<float>({1, 1, 1, 2}, {1, 2});
    // With no second constant the 3 is factor and offset at once: 1 * 3 + 3 = 6, 2 * 3 + 3 = 9.
    net.constant<float>({1}, {3}).layout = 2;
    net.output<float>({1, 1, 1, 2});
    ASSERT_EQ(net.run(kId), NetStatus::ok);
    EXPECT_THAT(net.result<float>(), ElementsAre(6, 9));
}

TEST(VectorScale, ScalesBytes) {
    OneOperator<ScaleOp> net;
    // 2^22 shifted right by 22 is a factor of 1, so results stay whole. The factor is 3 less its
    // zero point 1: 100 * 2 + 10 = 210, while 200 * 2 + 10 = 410 stops at 255.
    net.op.multiplier = 1 << 22, net.op.shift = 22;
    net.input<uint8_t>({1, 1, 2, 2}, {100, 200, 0, 1});
    net.constant<uint8_t>({1}, {3}).zero_point = 1;
    net.constant<int32_t>({1}, {10});
    net.output<uint8_t>({1, 1, 2, 2});
    ASSERT_EQ(net.run(kId), NetStatus::ok);
    EXPECT_THAT(net.result<uint8_t>(), ElementsAre(210, 255, 10, 12));
}

TEST(VectorScale, RefusesFactorsOfAnotherLayout) {
    OneOperator<ScaleOp> net;
    net.input<float>({}, {1});
    // The float tests above set layout 2; with 1 the kernel logs the number it found and its
    // caller adds a line of its own.
    net.constant<float>({}, {1}).layout = 1;
    net.output<float>({});
    const CapturedLog captured;
    EXPECT_EQ(net.run(kId), NetStatus::invalid);
    EXPECT_EQ(captured.text(),
              "mf_TovN_Scale_Float_OpEnv_Neon_KnlSlide@483: [ERROR] The layout of parameter data (1).\n"
              "mf_TovN_Scale_OpEnv_Neon_run@714: [ERROR] mf_TovN_Scale_Float_OpEnv_Neon_KnlSlide.\n");
}

}  // namespace
}  // namespace tov::nn
