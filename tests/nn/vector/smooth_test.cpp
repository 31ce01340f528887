/*
 * Compares the smooth activation functions with the same formulas in double precision, and their
 * byte versions with a lookup table or with the real values that the bytes stand for. The shared
 * exponential is tested by itself first, at its limits as well. The last test fixes the exact log
 * of refused types and sizes, from the innermost function outwards.
 */
#include "nn/vector/smooth.h"

#include <cmath>
#include <limits>

#include "judge.h"
#include "nn/vector/exponential.h"
#include "support/captured_log.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::noise;
using test::OneOperator;
using test::PortableOperator;

TEST(Exponential, IsCloseAndFinite) {
    // Within these bounds e^x is a normal float: e^-87 is about 1.6e-38 and e^88 about 1.7e38. The
    // quotient measures relative error, as an absolute one would mean nothing at either end.
    for (float x = -87; x <= 88; x += 0.01f) {
        ASSERT_NEAR(vector::exponential(x) / std::exp(double{x}), 1, 3e-7) << x;
    }
    // Outside the range the result has to stay finite at the top, where std::exp of a float gives
    // infinity, and be exactly 0 at the bottom. NaN must pass through.
    EXPECT_TRUE(std::isfinite(vector::exponential(1000)));
    EXPECT_EQ(vector::exponential(-1000), 0);
    EXPECT_TRUE(std::isnan(vector::exponential(std::numeric_limits<float>::quiet_NaN())));
}

/// Sizes whose planes have gaps, and one that is a single row.
const Dims kSizes[] = {{2, 3, 3, 3}, {1, 1, 1, 10}};

template <class Op>
void expectFunction(uint32_t id, double (*f)(double)) {
    for (const Dims& dims : kSizes) {
        auto in = noise<float>(dims.count(), -8, 8);
        // Values far beyond the noise: e^100 doesn't fit in a float, though it does in the double
        // reference. The 45 is in the last place, where a loop over whole vectors leaves a
        // remainder in the row of 10.
        in[0] = -100, in[1] = 100, in.back() = 45;
        OneOperator<Op> net;
        net.input(dims, in);
        net.template output<float>(dims);
        ASSERT_EQ(net.run(id), NetStatus::ok);
        std::vector<float> expected;
        for (const float x : in) expected.push_back(static_cast<float>(f(x)));
        test::expectNear(net.template result<float>(), expected, 1e-6);
    }
}

TEST(Smooth, FloatsFollowTheirFormulas) {
    // Lambdas without captures turn into the plain function pointer that expectFunction takes.
    expectFunction<SigmoidOp>(258, [](double x) { return 1 / (1 + std::exp(-x)); });
    expectFunction<TanhOp>(616, [](double x) { return std::tanh(x); });
    expectFunction<HardSwishOp>(621, [](double x) { return x * std::clamp(x + 3, 0.0, 6.0) / 6; });
}

TEST(Smooth, SigmoidLooksBytesUp) {
    OneOperator<SigmoidOp> net;
    // A falling table, 10 to 245 for example, so that a kernel that merely copies its input fails.
    for (int q = 0; q < 256; ++q) net.op.lut[q] = static_cast<uint8_t>(255 - q);
    const auto in = noise<uint8_t>(2 * 2 * 9, 0, 256);
    net.input({1, 2, 2, 9}, in);
    net.output<uint8_t>({1, 2, 2, 9});
    ASSERT_EQ(net.run(258), NetStatus::ok);
    const auto out = net.result<uint8_t>();
    for (size_t i = 0; i < in.size(); ++i) EXPECT_EQ(out[i], 255 - in[i]);
}

TEST(Smooth, HardSwishOfBytesIsThatOfTheirValues) {
    // Values from -6 to 6.75 in steps of 1/20, results in steps of 1/32.
    constexpr float kIn = 0.05f, kOut = 1 / 32.0f;
    constexpr uint32_t kShift = 20;
    OneOperator<HardSwishOp> net;
    net.op.shift = kShift;
    // Fixed-point factors with 20 fraction bits. The first turns input steps into output steps,
    // 0.05 * 32 = 1.6; the second turns them into sixths for the clamped part, 0.05 / 6.
    net.op.multiplier = static_cast<int32_t>(kIn / kOut * (1 << kShift));
    net.op.multiplier2 = static_cast<int32_t>(kIn / 6 * (1 << kShift));
    std::vector<uint8_t> in(256);
    for (size_t q = 0; q < in.size(); ++q) in[q] = static_cast<uint8_t>(q);
    net.input({1, 1, 1, 256}, in).zero_point = 120;
    // The function goes down to -0.375 at -1.5, which is 12 output steps below zero, so a zero
    // point of 16 leaves room for it.
    net.output<uint8_t>({1, 1, 1, 256}).zero_point = 16;
    ASSERT_EQ(net.run(621), NetStatus::ok);
    const auto out = net.result<uint8_t>();
    for (int q = 0; q < 256; ++q) {
        const double x = kIn * (q - 120), y = x * std::clamp(x + 3, 0.0, 6.0) / 6;
        // For q = 140, x is 1 and y is 4 / 6, so 21.33 + 16 = 37.33 and 37 passes. Rounding alone
        // costs up to 0.5; the rest allows for the truncated factors.
        EXPECT_NEAR(out[static_cast<size_t>(q)], std::min(y / kOut + 16, 255.0), 0.51) << q;
    }
}

TEST(Smooth, SaysWhatItRefuses) {
    OneOperator<TanhOp> bytes;
    bytes.input<uint8_t>({}, {1});
    bytes.output<uint8_t>({});
    OneOperator<HardSwishOp> sizes;
    sizes.input<float>({1, 1, 1, 2}, {1, 2});
    sizes.output<float>({1, 1, 1, 3});
    const CapturedLog captured;
    EXPECT_EQ(bytes.run(616), NetStatus::invalid);
    EXPECT_EQ(sizes.run(621), NetStatus::invalid);
    EXPECT_EQ(captured.text(),
              "mf_TovN_TanH_OpEnv_Neon_run@224: [ERROR] Unsupported Data Type (U8) in TanH\n"
              "mf_TovN_HardSwish_Neon_FL_InterFace@128: iInW: 2, iOutW: 3, iInH: 1, iOutH: 1, iInCh: 1, "
              "iOutCh: 1, iInPitch: 4, iOutPitch: 4\n"
              "mf_TovN_HardSwish_Quant_OpEnv_Neon_FL@236: [ERROR] mf_TovN_HardSwish_Neon_FL_InterFace.\n"
              "mf_TovN_HardSwish_OpEnv_Neon_run@270: [ERROR] mf_TovN_HardSwish_Quant_OpEnv_Neon_FL\n");
}

}  // namespace
}  // namespace tov::nn
