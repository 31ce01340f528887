/*
 * Checks the normalizing operators: by mean and variance, by neighbouring channels, by given means
 * and scales, by vector length and by the largest channel. The first group shares standardized,
 * which computes the expected values in double over consecutive runs, so the run length alone
 * separates instance from group normalization. The remaining tests use small inputs whose results
 * can be worked out by hand. Integer variants compare in quantized steps, setting scale and zero
 * point on the tensors before the run.
 */
#include <cmath>

#include "one_operator.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::noise;
using test::OneOperator;
using Floats = std::vector<float>;

/// (x - mean) / sqrt(epsilon + variance) over runs of `size` elements.
std::vector<double> standardized(const Floats& in, size_t size, double epsilon) {
    // The length of the input must be a multiple of size, since the inner loops read a full run.
    // Variance divides by size, not by size - 1.
    std::vector<double> out;
    for (size_t first = 0; first < in.size(); first += size) {
        double mean = 0, variance = 0;
        for (size_t i = first; i < first + size; ++i) mean += in[i] / static_cast<double>(size);
        for (size_t i = first; i < first + size; ++i) {
            variance += (in[i] - mean) * (in[i] - mean) / static_cast<double>(size);
        }
        for (size_t i = first; i < first + size; ++i)
            out.push_back((in[i] - mean) / std::sqrt(epsilon + variance));
    }
    return out;
}

TEST(Normalize, StandardizesChannelsAndGroups) {
    const Dims dims{2, 4, 3, 5};
    const Floats in = noise<float>(dims.count(), -3, 9), gamma{1, 2, 3, -1}, beta{0, 0.5f, -1, 1};
    OneOperator<InstanceNormOp> instance;
    instance.op.epsilon = 0.01f;
    instance.op.affine = 4;
    instance.op.activation = 2;
    OneOperator<GroupNormOp> group;
    group.op.eps = 0.01f;
    group.op.num_groups = 2;
    group.op.affine_mode = 4;
    // Takes any operator type, hence the template keyword on its calls. A channel has 3 * 5 = 15
    // values, so runs of 15 treat channels alone and runs of 30 join two into a group.
    const auto expectStandardized = [&](auto& net, uint32_t id, size_t size, bool cut) {
        net.input(dims, in);
        net.constant(Dims{1, 4}, gamma);
        net.constant(Dims{1, 4}, beta);
        net.template output<float>(dims);
        ASSERT_EQ(net.run(id), NetStatus::ok);
        const auto out = net.template result<float>();
        const auto expected = standardized(in, size, 0.01);
        for (size_t i = 0; i < out.size(); ++i) {
            // Gamma and beta go by channel even when the statistics cover a group: element 50 is
            // in channel 3.
            const size_t c = i / 15 % 4;
            double value = expected[i] * gamma[c] + beta[c];
            if (cut) value = std::min(std::max(value, 0.0), 6.0);
            ASSERT_NEAR(out[i], value, 1e-5) << id << ", " << i;
        }
    };
    expectStandardized(instance, 207, 15, true);
    expectStandardized(group, 307, 30, false);
}

template <class T>
void expectStandardizedIntegers() {
    const Dims dims{1, 2, 4, 4};
    const auto in = noise<T>(dims.count(), 60, 180);
    for (const bool sloped : {false, true}) {
        OneOperator<InstanceNormOp> net;
        net.op.activation = sloped ? 3 : 0;
        auto& from = net.input(dims, in);
        from.scale = 0.5f, from.zero_point = 100;
        if (sloped) {
            // The expected slopes below are 0.5 for channel 0, given 1 << 21, and 1 for channel 1,
            // given 1 << 22.
            for (int i = 0; i < 3; ++i) net.constant<int32_t>({1, 2}, {1 << 21, 1 << 22});
        }
        auto& to = net.output<T>(dims);
        to.scale = 0.05f, to.zero_point = 120;
        ASSERT_EQ(net.run(451), NetStatus::ok);
        const auto out = net.result<T>();
        // The raw integers suffice, because subtracting the mean cancels the zero point and
        // dividing by the deviation cancels the scale.
        const auto expected = standardized(Floats(in.begin(), in.end()), 16, 0);
        for (size_t i = 0; i < out.size(); ++i) {
            const double slope = sloped && expected[i] < 0 && i < 16 ? 0.5 : 1;
            // The mean is cut to an integer first.
            ASSERT_NEAR(out[i], 120 + expected[i] * slope / 0.05, 1.5) << i;
        }
    }
}

TEST(Normalize, StandardizesIntegers) {
    expectStandardizedIntegers<uint8_t>();
    expectStandardizedIntegers<uint16_t>();
}

TEST(Normalize, ByTheSquaresOfNeighbouringChannels) {
    const Floats in{1, 2, 3, 4, 5, 6};
    for (const uint32_t region : {0u, 1u}) {
        OneOperator<LRNOp> net;
        net.op.local_size = 5, net.op.k = 2, net.op.alpha = 0.5f, net.op.beta = 0.75f, net.op.region = region;
        net.input(Dims{1, 6}, in);
        net.output<float>({1, 6});
        ASSERT_EQ(net.run(581), NetStatus::ok);
        for (int c = 0; c < 6; ++c) {
            double sum = 0;
            // The window is cut at the first and last channel, but alpha is still divided by the
            // full size of 5. Channel 0 sums 1 + 4 + 9 = 14, for a base of 2 + 0.1 * 14 = 3.4.
            for (int i = std::max(c - 2, 0); i <= std::min(c + 2, 5); ++i) sum += (i + 1) * (i + 1);
            // With region 1 the neighbours are pixels of the same channel. The picture is a single
            // pixel, so its own square is the whole sum, and alpha isn't divided.
            const double base = region == 0 ? 2 + 0.5 / 5 * sum : 2 + 0.5 * (c + 1) * (c + 1);
            EXPECT_NEAR(net.result<float>()[static_cast<size_t>(c)], (c + 1) * std::pow(base, -0.75), 1e-5);
        }
    }
}

TEST(Normalize, ByMeanAndScaleOfUpToFourChannels) {
    OneOperator<NormalizeOp> there, fromBytes, wide;
    OneOperator<UnnormalizeOp> back;
    for (int c = 0; c < 4; ++c) {
        const auto f = static_cast<float>(c);
        there.op.mean[c] = fromBytes.op.mean[c] = back.op.mean[c] = f;
        there.op.scale[c] = fromBytes.op.scale[c] = back.op.scale[c] = f + 1;
    }
    there.input<float>({1, 2, 1, 2}, {1, 2, 3, 4});
    there.output<float>({1, 2, 1, 2});
    ASSERT_EQ(there.run(238), NetStatus::ok);
    // The mean is taken off before scaling: (3 - 1) * 2 = 4 in channel 1.
    EXPECT_EQ(there.result<float>(), (Floats{1, 2, 4, 6}));
    fromBytes.input<uint8_t>({1, 2, 1, 2}, {1, 2, 3, 4});
    fromBytes.output<float>({1, 2, 1, 2});
    ASSERT_EQ(fromBytes.run(238), NetStatus::ok);
    EXPECT_EQ(fromBytes.result<float>(), (Floats{1, 2, 4, 6}));
    back.input<float>({1, 2, 1, 2}, {1, 2, 3, 4});
    back.output<float>({1, 2, 1, 2});
    ASSERT_EQ(back.run(251), NetStatus::ok);
    // Here the scale comes first and the mean is added: 3 * 2 + 1 = 7.
    EXPECT_EQ(back.result<float>(), (Floats{1, 2, 7, 9}));
    // Five channels exceed the four means and scales filled above.
    wide.input<float>({1, 5}, Floats(5));
    wide.output<float>({1, 5});
    EXPECT_EQ(wide.run(238), NetStatus::invalid);
}

TEST(Normalize, ToUnitLengthAcrossChannels) {
    OneOperator<NormalizeNNOp> net;
    net.op.p = 2, net.op.across_channels = 1, net.op.epsilon = 1e-12f;
    net.input<float>({1, 2, 1, 2}, {3, 0, 4, 0});
    net.output<float>({1, 2, 1, 2});
    ASSERT_EQ(net.run(585), NetStatus::ok);
    // The first pixel is (3, 4) with length 5. The second is (0, 0) and has to come out as 0
    // despite its zero length.
    EXPECT_EQ(net.result<float>(), (Floats{3.0f / 5, 0, 4.0f / 5, 0}));

    OneOperator<NormalizeNNOp> bytes;
    bytes.op = net.op;
    bytes.input<uint8_t>({1, 2, 1, 2}, {103, 100, 96, 100}).zero_point = 100;
    auto& out = bytes.output<uint8_t>({1, 2, 1, 2});
    out.scale = 0.01f, out.zero_point = 128;
    ASSERT_EQ(bytes.run(639), NetStatus::ok);
    // Less the zero point, the first pixel is (3, -4), giving 0.6 and -0.8, or 128 + 60 and 128 -
    // 80.
    EXPECT_EQ(bytes.result<uint8_t>(), (std::vector<uint8_t>{188, 128, 48, 128}));

    OneOperator<NormalizeNNOp> other;
    other.op.p = 1, other.op.across_channels = 1;
    other.input<float>({}, {1});
    other.output<float>({});
    EXPECT_EQ(static_cast<int>(other.run(585)), 3);
}

TEST(Normalize, KeepsWhatComesNearTheMaximum) {
    OneOperator<MaxSelectNormOp> net;
    net.op.threshold = 0.5f;
    net.input<float>({1, 3, 1, 2}, {8, 1, 4, 2, 6, 4});
    net.output<float>({1, 3, 1, 2});
    ASSERT_EQ(net.run(412), NetStatus::ok);
    // At the first pixel the ratios to the maximum 8 are 1, 0.5 and 0.75. The one equal to the
    // threshold is dropped, and the rest are divided by their sum, 1.75.
    EXPECT_EQ(net.result<float>(), (Floats{1 / 1.75f, 0, 0, 0, 0.75f / 1.75f, 1}));
}

}  // namespace
}  // namespace tov::nn
