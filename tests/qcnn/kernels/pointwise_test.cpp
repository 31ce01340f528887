// Layers that treat every value by itself: rectifiers, batch normalisation, scale, dropout, sigmoid.
#include <cmath>

#include "qcnn/kernels/batch_norm.h"
#include "qcnn/kernels/dropout.h"
#include "qcnn/kernels/relu.h"
#include "qcnn/kernels/scale.h"
#include "test_map.h"

namespace tov {
namespace {

using test::Map;
using test::Vector;
using Floats = std::vector<float>;

// Runs each rectifier kind in its portable and vector form, first into another map and then in
// place. The in-place run has to come second because it overwrites the input; the maps are rebuilt
// for each form.
TEST(Relu, EachKindWithSharedAndOwnSlopes) {
    struct Case {
        int kind;
        Floats slopes, expected;
    };
    // The maps have two channels, {-2, 7} and {-4, 3}. Kind 0 clears negatives and kind 7 also
    // cuts at 6, both ignoring the slope 9. Kind 1 has one slope for the whole map, so -4 becomes
    // -2. Kind 2 has one slope per channel, so -4 * 0.25 gives -1.
    for (const Case& c : {Case{0, {9}, {0, 7, 0, 3}},
                          {1, {0.5f}, {-1, 7, -2, 3}},
                          {2, {0.5f, 0.25f}, {-1, 7, -1, 3}},
                          {7, {9}, {0, 6, 0, 3}}}) {
        Vector slopes(c.slopes);
        for (const auto form : {qcReluImgC_Sgl, qcReluImgNeon_Sgl}) {
            Map in(2, 1, 2, {-2, 7, -4, 3}), out(2, 1, 2);
            ASSERT_EQ(form(in, slopes, c.kind, out), 0u);
            EXPECT_EQ(out.values(), c.expected) << "kind " << c.kind;
            ASSERT_EQ(form(in, slopes, c.kind, in), 0u);
            EXPECT_EQ(in.values(), c.expected) << "in place, kind " << c.kind;
        }
    }
    // For vectors the slopes go by element: -4 * 0.5 = -2 and -1 * 2 = -2, while a slope of 1
    // keeps -2 as it is.
    Vector in{-2, 7, -4, 3, -1}, slopes{1, 1, 0.5f, 1, 2}, out(5);
    ASSERT_EQ(qcReluVecNeon_Sgl(in, slopes, 1, out), 0u);
    EXPECT_EQ(out.values(), Floats({-2, 7, -2, 3, -2}));
}

TEST(Relu, PlainArraysHaveOneSlope) {
    const Floats in{-2, 7, -4, 3, -1, 9}, expected{-1, 7, -2, 3, -0.5f, 9};
    Floats a(6), b(6), c = in, d = in;
    qcReluNeonOutplace_Sgl(6, in.data(), a.data(), 1, 0.5f);
    // The portable forms take two extents whose product is the length, here 2 * 3 and 3 * 2, where
    // the vector forms take the 6 itself.
    qcReluCOutplace_Sgl(2, 3, in.data(), b.data(), 1, 0.5f);
    qcReluNeonInplace_Sgl(6, c.data(), 1, 0.5f);
    qcReluCInplace_Sgl(3, 2, d.data(), 1, 0.5f);
    for (const Floats& out : {a, b, c, d}) EXPECT_EQ(out, expected);
}

TEST(Relu, Refusals) {
    Map in(3, 2, 2), out(3, 2, 2), wider(3, 2, 3);
    Vector one(1), two(2);
    // Kind 0 needs no slope, yet a missing vector is refused before that matters. Kind 1 takes
    // exactly one slope, so two are refused with the same word as an output of another width.
    EXPECT_EQ(qcReluImgNeon_Sgl(in, nullptr, 0, out), 66u);
    EXPECT_EQ(qcReluImgNeon_Sgl(in, two, 1, out), 68u);
    EXPECT_EQ(qcReluImgNeon_Sgl(in, one, 0, wider), 68u);
    // Clears the pointer in the record, not the floats behind it. This comes last because `one`
    // can't serve as a valid argument afterwards.
    one->pfVectData = nullptr;
    EXPECT_EQ(qcReluImgNeon_Sgl(in, one, 0, out), 67u);
}

/// What y = a + b x gives for each channel, or each element.
Floats line(const Floats& x, const Floats& a, const Floats& b, size_t each) {
    Floats y;
    // `each` is the number of values that share a factor. With 9, value 10 belongs to channel 1
    // and uses a[1] and b[1]; with 1, each element has its own.
    for (size_t i = 0; i < x.size(); ++i) y.push_back(a[i / each] + b[i / each] * x[i]);
    return y;
}

// The same five factors serve five channels of 3 x 3 pixels and then a vector of five elements,
// for batch normalisation and for scale.
TEST(Affine, MapsHaveFactorsPerChannelAndVectorsPerElement) {
    Vector a{1, 2, 3, 4, 5}, b{0.5f, -1, 2, 3, 0}, none(0);
    for (const bool vector : {false, true}) {
        const int channels = vector ? 1 : 5, height = vector ? 1 : 3, width = vector ? 5 : 3;
        Map in(channels, height, width), out(channels, height, width, 2);
        // The constructor of Map writes 3 here. A dimension of 1 is what makes the kernels take 1
        // x 1 x 5 as five elements with a factor each, not as one channel.
        in->iImgDim = out->iImgDim = vector ? 1 : 3;
        const Floats expected = line(in.values(), a.values(), b.values(), vector ? 1 : 9);
        for (const auto form : {qcBatchNormInter_c_Sgl, qcBatchNormInter_neon_Sgl}) {
            ASSERT_EQ(form(in, a, b, out), 0u);
            test::expectNear(out.values(), expected, 1e-6f);
        }
        for (const auto form : {qcScaleInter_c_Sgl, qcScaleInter_neon_Sgl}) {
            ASSERT_EQ(form(in, 1, a, b, out), 0u);
            test::expectNear(out.values(), expected, 1e-6f);
            // With the flag at 0 the offsets may be null and count as zeros.
            ASSERT_EQ(form(in, 0, nullptr, b, out), 0u);
            test::expectNear(out.values(), line(in.values(), Floats(5, 0), b.values(), vector ? 1 : 9),
                             1e-6f);
        }
        // In place comes last, since the comparisons above still compute from the original input.
        ASSERT_EQ(qcBatchNormInter_neon_Sgl(in, a, b, in), 0u);
        test::expectNear(in.values(), expected, 1e-6f);
    }
    Map in(5, 2, 2), fewer(4, 2, 2);
    EXPECT_EQ(qcBatchNormInter_c_Sgl(in, a, b, fewer), 100u);
    EXPECT_EQ(qcBatchNormInter_c_Sgl(in, nullptr, b, in), 98u);
    // A bias that is switched on must have a value for each channel, so an empty vector is
    // refused. With the bias off the same vector passes, and it is the missing output channel that
    // is refused.
    EXPECT_EQ(qcScaleInter_neon_Sgl(in, 1, none, b, in), 628u);
    EXPECT_EQ(qcScaleInter_neon_Sgl(in, 0, none, b, fewer), 628u);
}

TEST(Affine, NormalisedAndScaledAtOnce) {
    Map in(2, 1, 2, {1, 2, 3, 4}), out(2, 1, 2);
    Vector bias{10, 20}, scale{2, 3}, offset{0.5f, 1}, mult{4, 5};
    // The offset and multiplier apply first, then scale and bias: (0.5 + 4 * 1) * 2 + 10 = 19 for
    // the first value and (1 + 5 * 4) * 3 + 20 = 83 for the last.
    ASSERT_EQ(qcBatchNormScaleInter_neon_Sgl(in, 1, bias, scale, offset, mult, out), 0u);
    EXPECT_EQ(out.values(), Floats({19, 27, 68, 83}));
    // Without the bias the results are lower by 10 and 20, the bias of each channel.
    ASSERT_EQ(qcBatchNormScaleInter_c_Sgl(in, 0, nullptr, scale, offset, mult, in), 0u);
    EXPECT_EQ(in.values(), Floats({9, 17, 48, 63}));
    EXPECT_EQ(qcBatchNormScaleInter_neon_Sgl(in, 0, nullptr, scale, nullptr, mult, out), 626u);
}

TEST(Dropout, MultipliesOnce) {
    Map in(2, 3, 3), out(2, 3, 3, 2);
    const Floats before = in.floats();
    Floats half;
    for (const float x : in.values()) half.push_back(x * 0.5f);
    ASSERT_EQ(qcDropOutImgInter_neon_Sgl(in, out, 0.5f), 0u);
    // Exact comparison is possible because halving these floats doesn't round.
    EXPECT_EQ(out.values(), half);
    ASSERT_EQ(qcDropOutImgInter_c_Sgl(in, in, 0.5f), 0u);
    EXPECT_EQ(in.values(), half);
    // Float 9 lies just behind the nine pixels of the first plane, in the gap, which the in-place
    // run must leave alone.
    EXPECT_EQ(in.floats()[9], before[9]);
    Vector v{1, 2, 3, 4, 5, 6};
    ASSERT_EQ(qcDropOutVecInter_neon_Sgl(v, v, 0.5f), 0u);
    EXPECT_EQ(v.values(), Floats({0.5f, 1, 1.5f, 2, 2.5f, 3}));
    EXPECT_EQ(qcDropOutVecInter_neon_Sgl(v, nullptr, 0.5f), 386u);
    // A pitch of 10 would still hold nine pixels but isn't the one the kernel expects. It is
    // changed last, as it moves the second plane.
    in->iImgPitch = 10;
    EXPECT_EQ(qcDropOutImgInter_c_Sgl(in, out, 0.5f), 388u);
}

TEST(Sigmoid, EqualsTheFormulaUpToItsEnds) {
    Vector in{0, 1, -1, 5, -5, 30, -30, 100, -100, 0.001f, 88, -88, 0, 3, -200}, out(15);
    for (const auto form : {qcSigmoidVec_c_Sgl, qcSigmoidVec_neon_Sgl}) {
        ASSERT_EQ(form(in, out), 0u);
        for (size_t i = 0; i < 15; ++i) {
            // Computed in double because exp(200) is far beyond the range of float.
            const double expected = 1 / (1 + std::exp(-double{in.values()[i]}));
            // The tolerance is relative, with a tiny absolute part for results near or below the
            // smallest normal float. For -100 the formula gives about 4e-44, and a kernel may
            // return 0 there.
            EXPECT_NEAR(out.values()[i], expected, 1e-6 * expected + 1e-37) << in.values()[i];
        }
    }
    Map map(3, 3, 3), result(3, 3, 3, 2);
    ASSERT_EQ(qcSigmoidImg_neon_Sgl(map, result), 0u);
    // The last pixel of the last plane shows that the kernel reached the end of a map whose size
    // isn't a multiple of four.
    EXPECT_NEAR(result.at(2, 2, 2), 1 / (1 + std::exp(-map.at(2, 2, 2))), 1e-6f);
    result->iImgPitch = 16;
    EXPECT_EQ(qcSigmoidImg_neon_Sgl(map, result), 52u);
}

}  // namespace
}  // namespace tov
