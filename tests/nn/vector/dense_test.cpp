/*
 * Tests the fully connected operator of the vector back end against the portable one on noise,
 * then its four-row byte kernel on sums too long for 32 bits, and last the refusal of weights that
 * don't match the input.
 */
#include "nn/vector/dense.h"

#include "judge.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::noise;
using test::OneOperator;
using test::PortableOperator;
using testing::ElementsAre;

constexpr uint32_t kId = 133, kPortableFloats = 14, kPortableBytes = 15;

// Multiplies each image, flattened to c * h * w numbers, by a matrix with one row per output.
// Inputs, weights and bias are made here from the sizes alone, so calls for the two back ends work
// on the same data.
template <class T, template <class> class Net>
std::vector<T> multiplied(Dims in, Dims out, uint32_t id) {
    using Bias = std::conditional_t<sizeof(T) == 1, int32_t, float>;
    const int outputs = out.c * out.h * out.w, inputs = in.c * in.h * in.w;
    Net<InnerProductOp> net;
    net.op.num_output = static_cast<uint32_t>(outputs);
    net.op.bias_term = 1;
    net.op.activation = 1;
    net.op.multiplier = 1, net.op.shift = 10;
    const double low = sizeof(T) == 1 ? 0 : -1, high = sizeof(T) == 1 ? 256 : 1;
    net.input(in, noise<T>(in.count(), low, high)).zero_point = 100;
    net.constant(Dims{outputs, inputs}, noise<T>(int64_t{outputs} * inputs, low, high, 7)).zero_point = 130;
    net.constant(Dims{outputs}, noise<Bias>(outputs, -9, 9, 9));
    net.template output<T>(out).zero_point = 60;
    EXPECT_EQ(net.run(id), NetStatus::ok);
    return net.template result<T>();
}

TEST(VectorDense, MultipliesAsThePortableOneDoes) {
    // The outputs number 6, 6 and 9, none of them a multiple of four, so rows are left over after
    // groups of four.
    for (const auto& [in, out] :
         {std::pair(Dims{2, 3, 3, 3}, Dims{2, 6}), std::pair(Dims{1, 1, 2, 5}, Dims{1, 2, 1, 3}),
          std::pair(Dims{1, 4, 4, 8}, Dims{1, 9})}) {
        test::expectNear(multiplied<float, OneOperator>(in, out, kId),
                         multiplied<float, PortableOperator>(in, out, kPortableFloats), 2e-5);
        test::expectNear(multiplied<uint8_t, OneOperator>(in, out, kId),
                         multiplied<uint8_t, PortableOperator>(in, out, kPortableBytes), 1);
    }
}

TEST(VectorDense, KeepsLongSumsExact) {
    // 40,000 products of 255 x 255 don't fit 32 bits; far beyond the output's range they stay there.
    const std::vector<uint8_t> in(40000, 255), weights(4 * in.size(), 255);
    // Each row sums to 40,000 * 65,025 = 2,601,000,000. Scaled by 1e-7 that is 260.1 and is cut to
    // 255. In the last row the bias leaves 601,000,000, hence 60.1, and 60 after adding 0.5 and
    // dropping the fraction. A sum held at the signed 32-bit limit before the bias was added would
    // give 15 there.
    uint8_t out[4];
    const int32_t bias[] = {0, 0, 0, -2000000000};
    mf_TovN_InnerProduct_Quant4Rows_Neon(out, in.data(), weights.data(), bias,
                                         static_cast<int32_t>(in.size()), 0, 0, 1e-7f, 0.5f);
    EXPECT_THAT(out, ElementsAre(255, 255, 255, 60));
}

TEST(VectorDense, RefusesWeightsOfAnotherSize) {
    OneOperator<InnerProductOp> net;
    net.input<float>({1, 2}, {1, 2});
    net.constant<float>({1, 3}, {1, 2, 3});
    net.output<float>({1, 1});
    EXPECT_EQ(net.run(kId), NetStatus::invalid);
}

}  // namespace
}  // namespace tov::nn
