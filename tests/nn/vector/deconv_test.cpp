/*
 * Tests the deconvolution of the vector back end in three ways: against the portable operator on
 * noise, against sums formed here in the order the kernels keep, and against small results worked
 * out by hand. For the first, deconvolved() sets up the same net for either back end and
 * portableWeights() turns the weights for the portable one, so that the outputs match element by
 * element. The other tests call kernels and plain routines directly or build small nets of their
 * own. Where floats are compared exactly, a kernel that adds or rounds in another order fails even
 * if its results are close.
 */
#include "nn/vector/deconv.h"

#include <array>

#include "fused.h"
#include "judge.h"
#include "support/captured_log.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::noise;
using test::OneOperator;
using test::PortableOperator;
using testing::ElementsAre;

// The vector back end uses one number for floats and bytes, the portable one a number for each.
// deconvolved() also tells from the number which layout of weights to pass.
constexpr uint32_t kId = 132, kPortableFloats = 120, kPortableBytes = 62;

struct Case {
    int kernelH, kernelW, stride, dilation, groups, pad;
};
// Groups must divide both kIn and kOut, which leaves 1 and 2 for 4 and 6 channels. In the last
// case the stride exceeds the kernel, so every third row and column is reached by no weight and
// holds the bias alone.
const Case kCases[] = {
    {2, 2, 2, 1, 1, 0}, {3, 3, 2, 1, 1, 0}, {3, 3, 1, 1, 2, 1}, {4, 4, 1, 1, 1, 0}, {4, 4, 2, 1, 2, 1},
    {4, 4, 4, 1, 1, 0}, {8, 8, 8, 1, 1, 2}, {5, 3, 2, 1, 1, 0}, {2, 3, 1, 2, 1, 0}, {2, 2, 3, 1, 1, 0},
};
// A row of 21 pixels is five groups of four and one pixel over, so code that works on four at a
// time has a remainder to handle too.
constexpr int kIn = 4, kOut = 6, kH = 5, kW = 21;

/// The portable operator wants input channels before output channels.
template <class T>
std::vector<T> portableWeights(const Case& c, const std::vector<T>& weights) {
    const int in = kIn / c.groups, out = kOut / c.groups, taps = c.kernelH * c.kernelW;
    std::vector<T> turned(weights.size());
    for (int g = 0; g < c.groups; ++g)
        for (int o = 0; o < out; ++o)
            for (int i = 0; i < in; ++i)
                for (int t = 0; t < taps; ++t) {
                    // Only whole kernels move, within their group; the taps inside keep their
                    // order. With one group, the kernel from input 2 to output 1 goes from place 1
                    // * 4 + 2 = 6 to place 2 * 6 + 1 = 13.
                    turned[static_cast<size_t>(((g * in + i) * out + o) * taps + t)] =
                        weights[static_cast<size_t>(((g * out + o) * in + i) * taps + t)];
                }
    return turned;
}

// Runs one deconvolution of two images and returns the output. The weights are expected with
// output channels first, as the vector operator takes them, and are turned for every id but kId.
// All other settings are fixed here, so two calls with the same case and data differ only in the
// back end.
template <class T, template <class> class Net>
std::vector<T> deconvolved(const Case& c, const std::vector<T>& in, const std::vector<T>& weights,
                           uint32_t id) {
    using Bias = std::conditional_t<sizeof(T) == 1, int32_t, float>;
    Net<DeConvOp> net;
    DeConvOp& op = net.op;
    op.group = static_cast<uint32_t>(c.groups);
    op.kernel_h = static_cast<uint32_t>(c.kernelH), op.kernel_w = static_cast<uint32_t>(c.kernelW);
    op.stride_h = op.stride_w = static_cast<uint32_t>(c.stride);
    op.dilation_h = op.dilation_w = static_cast<uint32_t>(c.dilation);
    op.pad_top = op.pad_left = op.pad_bottom = op.pad_right = c.pad;
    op.bias_term = 1;
    op.activation = 1;
    op.multiplier = 3, op.shift = 10;
    net.template input<T>({2, kIn, kH, kW}, in).zero_point = 100;
    const bool turned = id != kId;
    net.template constant<T>({turned ? kIn : kOut, (turned ? kOut : kIn) / c.groups, c.kernelH, c.kernelW},
                             turned ? portableWeights(c, weights) : weights)
        .zero_point = 120;
    // Bytes take a bias of 32-bit integers, hence the type chosen by the size of T. Each output
    // channel has its own value, so swapped channels show.
    net.template constant<Bias>({kOut}, {1, -2, 3, -4, 5, 6});
    // The last input row starts at (kH - 1) * stride, the dilated kernel reaches (kernelH - 1) *
    // dilation rows further, and the pads cut both ends. For 3 x 3 with stride 2 that makes 4 * 2
    // + 2 + 1 = 11 rows of 20 * 2 + 2 + 1 = 43 pixels.
    const int h = (kH - 1) * c.stride + (c.kernelH - 1) * c.dilation + 1 - 2 * c.pad;
    const int w = (kW - 1) * c.stride + (c.kernelW - 1) * c.dilation + 1 - 2 * c.pad;
    net.template output<T>({2, kOut, h, w}).zero_point = 50;
    EXPECT_EQ(net.run(id), NetStatus::ok);
    return net.template result<T>();
}

TEST(VectorDeconv, SpreadsAsThePortableOneDoes) {
    for (const Case& c : kCases) {
        SCOPED_TRACE(testing::Message() << c.kernelH << " x " << c.kernelW << ", stride " << c.stride);
        // The count holds for both layouts: 3 x 3 in two groups has 6 * 4 / 2 * 9 = 108 weights.
        const int64_t weights = int64_t{kOut} * kIn / c.groups * c.kernelH * c.kernelW;
        const auto in = noise<float>(2 * kIn * kH * kW, -1, 1), w = noise<float>(weights, -1, 1, 7);
        test::expectNear(deconvolved<float, OneOperator>(c, in, w, kId),
                         deconvolved<float, PortableOperator>(c, in, w, kPortableFloats), 1e-4);
        const auto bytes = noise<uint8_t>(2 * kIn * kH * kW, 0, 256), v = noise<uint8_t>(weights, 0, 256, 7);
        test::expectNear(deconvolved<uint8_t, OneOperator>(c, bytes, v, kId),
                         deconvolved<uint8_t, PortableOperator>(c, bytes, v, kPortableBytes), 1);
    }
}

/// Each kernel on one pixel of 2: its weights twice, upright.
TEST(VectorDeconv, NamedKernelsHaveTheirSizes) {
    // Kernels for floats and bytes of one size; bytes is null where only floats are tested.
    struct Named {
        int kernel;
        NetStatus (*floats)(const TovN_DeConvParam_Stru*);
        NetStatus (*bytes)(const TovN_DeConvQuantParam_Stru*);
    };
    for (const Named& k : {
             Named{2, mf_TovN_DeConv2x2s2_Neon_FL, mf_TovN_DeConv2x2s2_Neon_Quant},
             Named{3, mf_TovN_DeConv3x3s1_Neon_FL_64, mf_TovN_DeConv3x3s1_Neon_Quant},
             Named{3, mf_TovN_DeConv3x3s2_Neon_FL, mf_TovN_DeConv3x3s2_Neon_Quant},
             Named{4, mf_TovN_DeConv4x4s1_Neon_FL, mf_TovN_DeConv4x4s1_Neon_Quant},
             Named{4, mf_TovN_DeConv4x4s2_Neon_FL, mf_TovN_DeConv4x4s2_Neon_Quant},
             Named{4, mf_TovN_DeConv4x4s4_Neon_FL, mf_TovN_DeConv4x4s4_Neon_Quant},
             Named{8, mf_TovN_DeConv8x8s8_Neon_FL, nullptr},
         }) {
        const int taps = k.kernel * k.kernel;
        const auto weights = noise<float>(taps, -1, 1);
        // The output is as large as the kernel, so each weight lands on one pixel. Doubling a
        // float is exact, which allows the comparison without tolerance.
        std::vector<float> out(static_cast<size_t>(taps)), expected;
        for (const float w : weights) expected.push_back(2 * w);
        const float two = 2;
        const TovN_DeConvParam_Stru p{
            &two, 1, 1, 1, 1, out.data(), 1, k.kernel, k.kernel, taps, weights.data(), nullptr, 0, nullptr};
        ASSERT_EQ(k.floats(&p), NetStatus::ok);
        EXPECT_EQ(out, expected) << k.kernel;

        // Larger planes have the bias all around.
        const int side = k.kernel + 2;
        const float ten = 10;
        // The -7 would show any pixel left unwritten. The window lies in the upper left corner:
        // with kernel 2 and side 4, weight 3 lands on 1 * 4 + 1 = 5, and pixels outside the window
        // keep the bias of 10.
        std::vector<float> large(static_cast<size_t>(side * side), -7), around(large.size(), ten);
        for (int i = 0; i < taps; ++i)
            around[static_cast<size_t>(i / k.kernel * side + i % k.kernel)] +=
                expected[static_cast<size_t>(i)];
        // The temporary array lives until the end of the full expression, so the pointer to its
        // element stays valid throughout the call.
        ASSERT_EQ(k.floats(std::array{TovN_DeConvParam_Stru{&two, 1, 1, 1, 1, large.data(), 1, side, side,
                                                            side * side, weights.data(), &ten, 1, nullptr}}
                               .data()),
                  NetStatus::ok);
        test::expectNear(large, around, 1e-6);

        if (!k.bytes) continue;
        // The input of 12 less its zero of 10 is 2, and levels up to 100 stay within a byte when
        // doubled, so no result is clipped.
        const auto levels = noise<uint8_t>(taps, 0, 100);
        std::vector<uint8_t> outBytes(static_cast<size_t>(taps)), doubled;
        for (const int w : levels) doubled.push_back(static_cast<uint8_t>(2 * w));
        const uint8_t twelve = 12;
        const TovN_DeConvQuantParam_Stru q{&twelve, 1,        1,        1,        1,    1, outBytes.data(),
                                           1,       k.kernel, k.kernel, k.kernel, taps, 0, levels.data(),
                                           nullptr, 0,        10,       0,        1,    0, nullptr,
                                           nullptr};
        ASSERT_EQ(k.bytes(&q), NetStatus::ok);
        EXPECT_EQ(outBytes, doubled) << k.kernel;
    }
}

/// Products come one after the other, but in the last columns, whose windows are summed first.
TEST(VectorDeconv, KeepsTheOrderOfItsSumsWithStride1) {
    constexpr int kMaps = 2, kOuts = 3, kSide = 7;
    for (const int k : {3, 4}) {
        const int taps = k * k, full = kSide + k - 1, plane = full * full;
        const auto in = noise<float>(kMaps * kSide * kSide, -1, 1),
                   weights = noise<float>(kOuts * kMaps * taps, -1, 1, 7),
                   bias = noise<float>(kOuts, -1, 1, 8);
        std::vector<float> out(static_cast<size_t>(kOuts * plane));
        const TovN_DeConvParam_Stru p{in.data(),      kMaps,       kSide, kSide,  kSide * kSide,
                                      out.data(),     kOuts,       full,  full,   plane,
                                      weights.data(), bias.data(), 1,     nullptr};
        ASSERT_EQ((k == 3 ? mf_TovN_DeConv3x3s1_Neon_FL_64 : mf_TovN_DeConv4x4s1_Neon_FL)(&p), NetStatus::ok);
        for (int i = 0; i < kOuts * plane; ++i) {
            const int o = i / plane, y = i / full % full, x = i % full;
            float sum = bias[static_cast<size_t>(o)];
            for (int c = 0; c < kMaps; ++c) {
                float window = 0;
                // Counting taps down visits the input from its upper left to its lower right
                // pixel. For output (4, 4) and k = 3, tap 8 reads pixel (2, 2) first and tap 0
                // reads pixel (4, 4) last. Pixels beyond the border count as 0, so edges follow
                // the same formula.
                for (int t = taps - 1; t >= 0; --t) {
                    const int v = y - t / k, u = x - t % k;
                    const float w = weights[static_cast<size_t>((o * kMaps + c) * taps + t)];
                    const bool inside = v >= 0 && v < kSide && u >= 0 && u < kSide;
                    const float pixel = inside ? in[static_cast<size_t>((c * kSide + v) * kSide + u)] : 0;
                    // The output has 9 or 10 columns, so the limit is 8 for both kernels: columns
                    // 0 to 7 add each product to the running sum with one rounding, the one or two
                    // after them collect a window of their own.
                    if (x < full / 4 * 4) {
                        sum = test::fused(w, pixel, sum);
                    } else {
                        window += w * pixel;
                    }
                }
                // In the first 8 columns window is still 0 and this changes nothing. In the last
                // ones the window enters as a single addend, which rounds differently from adding
                // its products one by one.
                sum += window;
            }
            ASSERT_EQ(out[static_cast<size_t>(i)], sum) << k << ": " << o << ", " << y << ", " << x;
        }
    }
}

/// Where tiles don't overlap, the last pixels of a row that make no group of four have rounded products.
TEST(VectorDeconv, KeepsTheOrderOfItsSumsInTiles) {
    constexpr int kMaps = 3, kWidth = 6, kHeight = 2, kPixels = kWidth * kHeight;
    const auto in = noise<float>(kMaps * kPixels, -1, 1), weights = noise<float>(kMaps * 4, -1, 1, 7);
    const float bias = 0.3f;
    std::vector<float> out(4 * kPixels);
    const TovN_DeConvParam_Stru p{in.data(),      kMaps, kHeight,     kWidth,     kPixels,
                                  out.data(),     1,     2 * kHeight, 2 * kWidth, 4 * kPixels,
                                  weights.data(), &bias, 1,           nullptr};
    ASSERT_EQ(mf_TovN_DeConv2x2s2_Neon_FL(&p), NetStatus::ok);
    for (int i = 0; i < 4 * kPixels; ++i) {
        const int y = i / (2 * kWidth), x = i % (2 * kWidth);
        float sum = bias;
        for (int c = 0; c < kMaps; ++c) {
            // Stride and kernel are both 2, so each output pixel gets exactly one product per map.
            // Output (3, 9) takes weight 3 of the map and its pixel in row 1, column 4.
            const float w = weights[static_cast<size_t>(4 * c + y % 2 * 2 + x % 2)];
            const float pixel = in[static_cast<size_t>(c * kPixels + y / 2 * kWidth + x / 2)];
            // Of the 6 input columns, 0 to 3 form the group of four and are rounded once; columns
            // 4 and 5 have the product rounded before it is added.
            sum = x / 2 < 4 ? test::fused(w, pixel, sum) : sum + w * pixel;
        }
        ASSERT_EQ(out[static_cast<size_t>(i)], sum) << y << ", " << x;
    }
}

/// One pixel of 2 below a window of 3 x 3, of which the pads leave the middle.
TEST(VectorDeconv, PlainRoutinesCutPads) {
    // The middle weight is 5, so 2 * 5 plus the bias of 10 gives 20.
    const float two = 2, weights[] = {1, 2, 3, 4, 5, 6, 7, 8, 9}, bias = 10;
    float out = 0;
    ASSERT_EQ(mf_TovN_DeConv_C_FL(&two, 1, 1, 1, 1, &out, 1, 1, 1, 1, 3, 3, 1, 1, 1, 1, 1, 1, weights, &bias,
                                  1, 1, 1, 1, nullptr),
              NetStatus::ok);
    EXPECT_EQ(out, 20);
    const uint8_t twelve = 12, levels[] = {21, 22, 23, 24, 25, 26, 27, 28, 29};
    const int32_t ten = 10;
    uint8_t byte = 0;
    // Here 12 - 10 = 2 meets 25 - 20 = 5, and with the bias of 10 the sum is again 20 before it is
    // scaled.
    ASSERT_EQ(mf_TovN_DeConv_C_Qua(&twelve, 1, 1, 1, 1, 1, &byte, 1, 1, 1, 1, 1, 3, 3, 1, 1, 1, 1, 1, 1,
                                   levels, &ten, 1, 1, 1, 1, 10, 3, 20, 1, 1),
              NetStatus::ok);
    EXPECT_EQ(byte, 13);  // 20 halves and a zero of 3
}

// One pixel spreads to 2 x 2, the upper pad cuts the row of weights 1 and 2, and the output pads
// add a row below and a column on the right. What remains of the window is 3 + 10 and 4 + 10; no
// weight reaches the other four pixels.
TEST(VectorDeconv, FillsExtraRowsAndColumnsWithTheBias) {
    OneOperator<DeConvOp> net;
    DeConvOp& op = net.op;
    op.group = op.dilation_h = op.dilation_w = op.bias_term = 1;
    op.kernel_h = op.kernel_w = op.stride_h = op.stride_w = 2;
    op.pad_top = 1;
    op.output_pad[0] = op.output_pad[1] = 1;
    net.input<float>({1, 1, 1, 1}, {1});
    net.constant<float>({1, 1, 2, 2}, {1, 2, 3, 4});
    net.constant<float>({1}, {10});
    net.output<float>({1, 1, 2, 3});
    ASSERT_EQ(net.run(kId), NetStatus::ok);
    EXPECT_THAT(net.result<float>(), ElementsAre(13, 14, 10, 10, 10, 10));
}

TEST(VectorDeconv, RefusesWhatDoesNotFit) {
    // One pixel gives 2 rows, not 3; zero groups are no division at all; and 3 groups don't divide
    // the 4 input channels.
    for (const auto& [groups, height] : {std::pair(1u, 3), std::pair(0u, 2), std::pair(3u, 2)}) {
        OneOperator<DeConvOp> net;
        net.op.group = groups;
        net.op.dilation_h = net.op.dilation_w = 1;
        net.op.kernel_h = net.op.kernel_w = net.op.stride_h = net.op.stride_w = 2;
        net.input<float>({1, 4, 1, 1}, {1, 1, 1, 1});
        net.constant<float>({3, 4, 2, 2}, noise<float>(48, 0, 1));
        net.output<float>({1, 3, height, 2});
        // The capture has to begin before the run, whose message is compared to the letter, with
        // function name and number.
        const CapturedLog captured;
        EXPECT_EQ(net.run(kId), NetStatus::invalid) << groups;
        const std::string log = captured.text();
        EXPECT_NE(log.find("mf_TovN_DeConv_FLOAT_OpEnv_KnlSlide@619: Error: mf_TovN_DeConv_C_FL.\n"),
                  std::string::npos)
            << log;
    }
}

TEST(VectorDeconv, ReordersWeights) {
    // Two input channels of three output channels each become three of two.
    const float from[] = {0, 1, 2, 10, 11, 12};
    float to[6];
    ASSERT_EQ(mf_TovN_DeconvWeight_caffe2qcnn(from, to, 1, 3, 2, 1, 1), NetStatus::ok);
    EXPECT_THAT(to, ElementsAre(0, 10, 1, 11, 2, 12));
    // Kernels of 1 x 2 move as pairs: 2, 3 leads from input 0 to output 1 and so goes behind 10,
    // 11, which leads from input 1 to output 0.
    const uint8_t bytes[] = {0, 1, 2, 3, 10, 11, 12, 13};
    uint8_t turned[8];
    mf_TovN_DeconvWeight_caffe2qcnn_Quant(bytes, turned, 1, 2, 2, 1, 2);
    EXPECT_THAT(turned, ElementsAre(0, 1, 10, 11, 2, 3, 12, 13));
}

}  // namespace
}  // namespace tov::nn
