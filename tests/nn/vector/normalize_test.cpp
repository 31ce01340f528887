/*
 * Checks normalizing operators of the vector back end against numbers worked out in the tests or
 * against the portable operator. Each run has a network of its own: the operator's record and its
 * tensors are set up first, then the net runs under an operator id, and the output is read last.
 * Nothing is shared between tests, and inputs a operator must refuse are judged by the returned
 * status alone.
 */
#include "nn/vector/normalize.h"

#include <cmath>

#include "judge.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::noise;
using test::OneOperator;
using test::PortableOperator;
using testing::ElementsAre;
using testing::Pointwise;
using Floats = std::vector<float>;

TEST(VectorNormalize, BringsPlanesToMeanAndVariance) {
    const Dims dims{2, 5, 3, 3};
    const auto in = noise<float>(dims.count(), 3, 9);
    const Floats factors{1, 2, 3, 4, 5}, offsets{0, 1, 2, 3, 4};
    for (const bool affine : {false, true}) {
        OneOperator<InstanceNormOp> net;
        net.op.epsilon = 0.25f;
        net.op.affine = affine ? 4 : 0;
        net.input(dims, in);
        // Both constants are there in either pass. Without affine the expected values leave them
        // out, so the operator has to ignore them then.
        net.constant({5}, factors);
        net.constant({5}, offsets);
        net.output<float>(dims);
        ASSERT_EQ(net.run(477), NetStatus::ok);
        Floats expected;
        for (size_t plane = 0; plane < 10; ++plane) {
            // Planes follow each other image by image: plane 7 is channel 2 of the second image
            // and takes factor 3 and offset 2.
            const float* const x = in.data() + 9 * plane;
            double mean = 0, variance = 0;
            for (int i = 0; i < 9; ++i) mean += x[i] / 9.0;
            for (int i = 0; i < 9; ++i) variance += (x[i] - mean) * (x[i] - mean) / 9;
            for (int i = 0; i < 9; ++i) {
                // Epsilon belongs under the root, added to the variance. At 0.25 it is large
                // enough that leaving it out would show.
                const double y = (x[i] - mean) / std::sqrt(variance + 0.25);
                expected.push_back(
                    static_cast<float>(affine ? y * factors[plane % 5] + offsets[plane % 5] : y));
            }
        }
        test::expectNear(net.result<float>(), expected, 1e-5);
    }
}

TEST(VectorNormalize, BringsPlanesOfBytesToMeanAndVariance) {
    // The mean, 1.5, is rounded down to 1; the mean square around that is 0.5.
    OneOperator<InstanceNormOp> net;
    // Added to the mean square 0.5 it makes 1, so the differences 0 and 1 from the mean stay as
    // they are. The output's zero point then lifts them to 128 and 129.
    net.op.epsilon = 0.5f;
    net.input<uint8_t>({1, 1, 2, 2}, {1, 2, 2, 1});
    net.output<uint8_t>({1, 1, 2, 2}).zero_point = 128;
    net.op.activation = 0;
    ASSERT_EQ(net.run(477), NetStatus::ok);
    EXPECT_THAT(net.result<uint8_t>(), ElementsAre(128, 129, 129, 128));
}

TEST(VectorNormalize, GivesPixelsLengthOne) {
    const Dims dims{2, 3, 3, 100};
    const auto in = noise<float>(dims.count(), -1, 1);
    // Takes the net by value, so each kind of operator comes in as a fresh temporary. The status
    // is checked with EXPECT because ASSERT can't stand in a lambda that returns a value.
    const auto run = [&](auto net, uint32_t id) {
        net.op.p = 2;
        net.op.across_channels = 1;
        net.op.epsilon = 1e-12f;
        net.input(dims, in);
        net.template output<float>(dims);
        EXPECT_EQ(net.run(id), NetStatus::ok);
        return net.template result<float>();
    };
    test::expectNear(run(OneOperator<NormalizeNNOp>(), 629), run(PortableOperator<NormalizeNNOp>(), 585),
                     1e-6);

    // Only the length by squares is on offer here: p = 1 is turned down.
    OneOperator<NormalizeNNOp> other;
    other.op.p = 1;
    other.op.across_channels = 1;
    other.input<float>({}, {1});
    other.output<float>({});
    EXPECT_EQ(other.run(629), NetStatus::unsupported);
}

TEST(VectorNormalize, SharesOutWhatPassesTheThreshold) {
    // The threshold is relative to the greatest value: 0.3 * 4 = 1.2 drops the 1, and 2 and 4 are
    // shared out over their own sum, 6. At 0 all three pass and the sum is 7.
    for (const auto& [threshold, expected] : {std::pair(0.0f, Floats{1 / 7.0f, 2 / 7.0f, 4 / 7.0f}),
                                              std::pair(0.3f, Floats{0, 1 / 3.0f, 2 / 3.0f})}) {
        OneOperator<MaxSelectNormOp> net;
        net.op.threshold = threshold;
        net.input<float>({1, 3, 1, 1}, {1, 2, 4});
        net.output<float>({1, 3, 1, 1});
        ASSERT_EQ(net.run(446), NetStatus::ok);
        EXPECT_THAT(net.result<float>(), Pointwise(testing::FloatEq(), expected));
    }
}

TEST(VectorNormalize, TakesMeansOffPictures) {
    // Rows of 3 bytes have gaps, planes of 6 floats too.
    const Dims dims{2, 2, 2, 3};
    std::vector<uint8_t> bytes(24);
    // The last value is 230, so none wraps around in a byte.
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<uint8_t>(10 * i);
    const auto run = [&](auto values) {
        OneOperator<NormalizeOp> net;
        net.op.mean[0] = 10, net.op.mean[1] = 100;
        net.op.scale[0] = 2, net.op.scale[1] = 0.5f;
        net.input(dims, values);
        net.output<float>(dims);
        EXPECT_EQ(net.run(409), NetStatus::ok);
        return net.result<float>();
    };
    Floats expected;
    for (size_t i = 0; i < bytes.size(); ++i) {
        const float x = bytes[i];
        // Six elements make a plane, and the planes alternate between two channels. Element 7 is
        // 70 in channel 1 and gives (70 - 100) * 0.5 = -15. All results are whole numbers, so they
        // can be compared exactly.
        expected.push_back(i / 6 % 2 == 0 ? (x - 10) * 2 : (x - 100) * 0.5f);
    }
    EXPECT_EQ(run(bytes), expected);
    EXPECT_EQ(run(Floats(bytes.begin(), bytes.end())), expected);

    // Five channels are refused, where the two above are taken.
    OneOperator<NormalizeOp> many;
    many.input<float>({1, 5}, Floats(5));
    many.output<float>({1, 5});
    EXPECT_EQ(many.run(409), NetStatus::invalid);
}

}  // namespace
}  // namespace tov::nn
