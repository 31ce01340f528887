/*
 * Runs the convolutions on small layers and compares them with a sum worked out directly from the
 * definition. A Layer gives the sizes, and a Trial makes input, weights, bias and an output from
 * it, calls the function under test and computes what is expected. Where a kernel's rounding is
 * part of its behaviour, the test repeats the order of the additions and compares exactly;
 * elsewhere a small tolerance is allowed. Other tests cover refused sizes, failing memory and the
 * Winograd transform of a kernel.
 */
#include "qcnn/kernels/conv.h"

#include <cmath>

#include "support/fail.h"
#include "test_map.h"

namespace tov {
namespace {

using test::Map;
using test::Vector;

// What a test leaves out means stride and dilation 1, one group, no border and a bias. The
// output's height and width aren't given here, as Trial derives them.
struct Layer {
    int in, height, width, out;
    int kernelHeight, kernelWidth, strideY = 1, strideX = 1, dilationY = 1, dilationX = 1;
    int groups = 1;
    QCNNPAD pad = {};
    bool bias = true;
};

// Type 0 fills with the value and type 1 repeats the edge. The constant 1 is enPadTerm, which
// switches the border on.
QCNNPAD border(int top, int bottom, int left, int right, int type = 0, float value = 0) {
    return {top, bottom, left, right, type, 1, value};
}

/// Input, weights and an output of the right size.
struct Trial {
    explicit Trial(const Layer& layer)
        : l(layer),
          in(l.in, l.height, l.width, 1),
          weights(l.out * l.in / l.groups * l.kernelHeight * l.kernelWidth, 2),
          bias(l.out, 3),
          out(l.out, size(l.height, l.pad.iPadTop + l.pad.iPadBottom, l.kernelHeight, l.dilationY, l.strideY),
              size(l.width, l.pad.iPadLeft + l.pad.iPadRight, l.kernelWidth, l.dilationX, l.strideX), 4) {
        param.iKnlHgt = l.kernelHeight;
        param.iKnlWth = l.kernelWidth;
        param.iStrideHgt = l.strideY;
        param.iStrideWth = l.strideX;
        param.iDilationHgt = l.dilationY;
        param.iDilationWth = l.dilationX;
        param.iBiasTerm = l.bias;
        param.iGroup = l.groups;
        // One row of weights for each output channel. With 6 inputs, 9 outputs, 3 groups and a 3 x
        // 3 kernel there are 162 weights, so a row has 18.
        kernel = {l.out, weights->iVectLenth / l.out, weights->pfVectData};
    }
    // Counts the window's positions along one side. A side of 13 with 1 pad, kernel 3 and stride 2
    // gives (13 + 1 - 2 - 1) / 2 + 1 = 6; the division drops the last step when it doesn't fit.
    static int size(int side, int pads, int k, int dilation, int stride) {
        return (side + pads - (k - 1) * dilation - 1) / stride + 1;
    }
    template <class F>
    uint32_t operator()(F convolution) {
        // Everything is read from the members at the time of the call, so a test can change param,
        // kernel or the border after the Trial was built.
        return convolution(in, &kernel, bias, &param, &l.pad, out);
    }

    // Takes coordinates in the bordered picture and moves them back to the input. With one row on
    // top, y = 0 becomes -1: type 0 answers with the fill value, and otherwise the clamp brings it
    // to row 0.
    float pixel(int c, int y, int x) {
        const QCNNPAD& p = l.pad;
        y -= p.iPadTop;
        x -= p.iPadLeft;
        const bool outside = y < 0 || x < 0 || y >= l.height || x >= l.width;
        if (outside && p.enPadType == 0) return p.fPadValue;
        return in.at(c, std::clamp(y, 0, l.height - 1), std::clamp(x, 0, l.width - 1));
    }
    /// In double, so that only the kernel's own rounding shows.
    std::vector<float> expected() {
        std::vector<float> result;
        const int each = l.in / l.groups;
        for (int o = 0; o < l.out; ++o) {
            for (int y = 0; y < out->iImgHgt; ++y) {
                for (int x = 0; x < out->iImgWth; ++x) {
                    double sum = l.bias ? bias->pfVectData[o] : 0;
                    // Runs through a row of weights, channel after channel and each kernel row by
                    // row. For 3 x 3, i = 13 is channel 1 and tap 4, the middle of that kernel.
                    for (int i = 0; i < each * l.kernelHeight * l.kernelWidth; ++i) {
                        const int c = i / (l.kernelHeight * l.kernelWidth),
                                  tap = i % (l.kernelHeight * l.kernelWidth);
                        // An output sees just the inputs of its own group. With 6 inputs, 9
                        // outputs and 3 groups, output 4 is in group 1 and reads channels 2 and 3.
                        sum += double{kernel.pfMatData[o * kernel.iMatWth + i]} *
                               pixel(o / (l.out / l.groups) * each + c,
                                     y * l.strideY + tap / l.kernelWidth * l.dilationY,
                                     x * l.strideX + tap % l.kernelWidth * l.dilationX);
                    }
                    result.push_back(static_cast<float>(sum));
                }
            }
        }
        return result;
    }

    // Has to stay the first member: the others are initialised in the order of declaration and
    // take their sizes from it.
    Layer l;
    Map in;
    Vector weights, bias;
    Map out;
    QCNNCONVPARAM param = {};
    QCNNMAT kernel;
};

TEST(Conv, BothFormsEqualThePlainSum) {
    // The kernels vary in shape, stride and dilation, with both types of border. Groups come with
    // one output for an input, with two, and with several inputs and outputs in each group.
    const Layer layers[] = {
        {.in = 5, .height = 7, .width = 9, .out = 6, .kernelHeight = 1, .kernelWidth = 1},
        {.in = 5,
         .height = 7,
         .width = 9,
         .out = 6,
         .kernelHeight = 1,
         .kernelWidth = 1,
         .strideY = 2,
         .strideX = 2},
        {.in = 3,
         .height = 12,
         .width = 13,
         .out = 4,
         .kernelHeight = 3,
         .kernelWidth = 3,
         .strideY = 2,
         .strideX = 2,
         .pad = border(0, 1, 0, 1)},
        {.in = 2,
         .height = 9,
         .width = 8,
         .out = 2,
         .kernelHeight = 3,
         .kernelWidth = 3,
         .dilationY = 2,
         .dilationX = 2,
         .pad = border(2, 2, 2, 2, 1)},
        {.in = 2,
         .height = 9,
         .width = 8,
         .out = 3,
         .kernelHeight = 3,
         .kernelWidth = 3,
         .dilationY = 3,
         .dilationX = 3,
         .pad = border(3, 3, 3, 3, 0, 0.5f),
         .bias = false},
        {.in = 2,
         .height = 5,
         .width = 11,
         .out = 3,
         .kernelHeight = 1,
         .kernelWidth = 7,
         .pad = border(0, 0, 3, 3)},
        {.in = 2, .height = 5, .width = 11, .out = 3, .kernelHeight = 2, .kernelWidth = 3, .strideX = 2},
        {.in = 8,
         .height = 6,
         .width = 6,
         .out = 8,
         .kernelHeight = 5,
         .kernelWidth = 5,
         .groups = 8,
         .pad = border(2, 2, 2, 2)},
        {.in = 8, .height = 6, .width = 6, .out = 16, .kernelHeight = 3, .kernelWidth = 3, .groups = 8},
        {.in = 6,
         .height = 6,
         .width = 7,
         .out = 9,
         .kernelHeight = 3,
         .kernelWidth = 3,
         .dilationX = 2,
         .groups = 3,
         .pad = border(1, 1, 2, 2, 1)},
    };
    for (const Layer& l : layers) {
        Trial trial(l);
        for (const auto form : {tov_conv_and_add_c_Sgl, tov_conv_and_add_neon_Sgl}) {
            // Wipes the result of the form before, which could otherwise pass for this one's.
            std::fill_n(trial.out->pfImgData, trial.out.floats().size(), -9.0f);
            ASSERT_EQ(trial(form), 0u) << l.kernelHeight << " x " << l.kernelWidth;
            test::expectNear(trial.out.values(), trial.expected(), 1e-4f);
        }
    }
}

TEST(Conv, SizesThatDontFitAreRefused) {
    const Layer good{.in = 6,
                     .height = 8,
                     .width = 8,
                     .out = 6,
                     .kernelHeight = 3,
                     .kernelWidth = 3,
                     .pad = border(1, 1, 1, 1)};
    // Applies one change to a fresh trial that would fit and returns the word of the portable
    // form. The NEON form must give the same word, and after a refusal the output must be
    // untouched by both. The copy is taken after the change, so that only the convolutions can
    // make a difference.
    const auto wordAfter = [&](auto change) {
        Trial trial(good);
        change(trial);
        const std::vector<float> before = trial.out.floats();
        const uint32_t portable = trial(tov_conv_and_add_c_Sgl);
        EXPECT_EQ(trial(tov_conv_and_add_neon_Sgl), portable);
        if (portable) {
            EXPECT_EQ(trial.out.floats(), before);
        }
        return portable;
    };
    EXPECT_EQ(wordAfter([](Trial&) {}), 0u);
    EXPECT_EQ(wordAfter([](Trial& r) { r.kernel.pfMatData = nullptr; }), 2u);
    EXPECT_EQ(wordAfter([](Trial& r) { r.bias->pfVectData = nullptr; }), 2u);
    EXPECT_EQ(wordAfter([](Trial& r) { r.param.iStrideWth = 0; }), 4u);
    EXPECT_EQ(wordAfter([](Trial& r) { r.param.iGroup = 0; }), 4u);
    // Six channels can't be shared out evenly among 4 groups.
    EXPECT_EQ(wordAfter([](Trial& r) { r.param.iGroup = 4; }), 4u);
    // The border of 1 keeps the output at 8 x 8, so a width of 9 contradicts the other sizes.
    EXPECT_EQ(wordAfter([](Trial& r) { r.out->iImgWth = 9; }), 4u);
    EXPECT_EQ(wordAfter([](Trial& r) { r.param.iDilationHgt = 0; }), 4u);
    EXPECT_EQ(wordAfter([](Trial& r) { r.l.pad.iPadTop = -1; }), 4u);
    // A border that is described but off would make every window reach past the input.
    EXPECT_EQ(wordAfter([](Trial& r) { r.l.pad.enPadTerm = 0; }), 4u);
    // An unknown type gives the same word as qcMakeBorder3D_neon_Sgl does in border_test.cpp, not
    // the 4 of sizes that don't fit.
    EXPECT_EQ(wordAfter([](Trial& r) { r.l.pad.enPadType = 2; }), 292u);

    Trial even({.in = 1,
                .height = 8,
                .width = 8,
                .out = 1,
                .kernelHeight = 2,
                .kernelWidth = 2,
                .dilationY = 2,
                .dilationX = 2});
    // The sizes do agree, with an output of 6 x 6. A 2 x 2 kernel without dilation is accepted in
    // NarrowKernelsRoundEachProduct, and dilated 3 x 3 kernels are accepted too.
    EXPECT_EQ(even(tov_conv_and_add_neon_Sgl), 4u);
}

TEST(Conv, MissingMemoryIsReported) {
    Trial trial(
        {.in = 4, .height = 8, .width = 8, .out = 4, .kernelHeight = 3, .kernelWidth = 3, .groups = 4});
    // Made after the trial, whose own maps and vectors need memory that doesn't fail.
    const test::FailAllocation fail(1);
    EXPECT_EQ(trial(tov_conv_and_add_neon_Sgl), 3u);
}

TEST(Conv, ColumnMatrixTimesKernelIsTheColumnForm) {
    Trial trial({.in = 3,
                 .height = 6,
                 .width = 9,
                 .out = 4,
                 .kernelHeight = 3,
                 .kernelWidth = 2,
                 .strideY = 2,
                 .pad = border(1, 0, 0, 1)});
    const Layer& l = trial.l;
    // A column holds the 18 inputs under the kernel for one output pixel. The output is 3 x 9, so
    // there are 27 columns.
    const int depth = 3 * 3 * 2, pixels = pixelsOf(*trial.out);
    std::vector<float> columns(static_cast<size_t>(depth * pixels));
    ASSERT_EQ(im2col_neon_Sgl(trial.in->pfImgData, 3, 6, 9, trial.in->iImgPitch, 3, 2, l.strideY, l.strideX,
                              &l.pad, 1, 1, columns.data()),
              0u);
    std::vector<float> expected;
    for (int o = 0; o < 4; ++o) {
        for (int i = 0; i < pixels; ++i) {
            float sum = 0;
            for (int k = 0; k < depth; ++k) {
                // The matrix is stored by rows, so input k of pixel i is k * 27 + i.
                sum += trial.kernel.pfMatData[o * depth + k] * columns[static_cast<size_t>(k * pixels + i)];
            }
            // The bias comes last here. Float sums depend on their order, and the comparison below
            // is exact, so adding it first could fail.
            expected.push_back(sum + trial.bias->pfVectData[o]);
        }
    }
    ASSERT_EQ(trial(tov_conv_colgemm_inter_Sgl), 0u);
    EXPECT_EQ(trial.out.values(), expected);
    EXPECT_EQ(im2col_c_Sgl(nullptr, 3, 6, 9, 56, 3, 2, 1, 1, &l.pad, 1, 1, columns.data()), 514u);
}

TEST(Conv, DirectKernelsAreLayersWithoutBorder) {
    struct Case {
        qcNcnnConvKernel_Sgl* kernel;
        int height, width, stride, dilation;
    };
    // These functions take neither stride nor dilation as arguments, so the table has to state
    // what each one has built in. The first entry names Case because the type of the list is
    // deduced from it.
    for (const Case& c : {Case{qcConv1x1s1_neon_Sgl, 1, 1, 1, 1},
                          {qcConv1x1s2_neon_Sgl, 1, 1, 2, 1},
                          {qcConv2x2s1_neon_Sgl, 2, 2, 1, 1},
                          {qcConv3x3s1_neon_Sgl, 3, 3, 1, 1},
                          {qcConv3x3s1d2_neon_Sgl, 3, 3, 1, 2},
                          {qcConv3x3s1d4_neon_Sgl, 3, 3, 1, 4},
                          {qcConv3x3s1d8_neon_Sgl, 3, 3, 1, 8},
                          {qcConv3x3s2_neon_Sgl, 3, 3, 2, 1},
                          {qcConv4x4s4_neon_Sgl, 4, 4, 4, 1},
                          {qcConv5x5s1_neon_Sgl, 5, 5, 1, 1},
                          {qcConv5x5s2_neon_Sgl, 5, 5, 2, 1},
                          {qcConv7x7s1_neon_Sgl, 7, 7, 1, 1},
                          {qcConv7x7s2_neon_Sgl, 7, 7, 2, 1},
                          {qcConv5x1s1_neon_Sgl, 5, 1, 1, 1}}) {
        // Large enough for the widest reach: 3 taps with dilation 8 span 17 pixels, which leaves
        // an output of 3 x 5.
        Trial trial({.in = 2,
                     .height = 19,
                     .width = 21,
                     .out = 3,
                     .kernelHeight = c.height,
                     .kernelWidth = c.width,
                     .strideY = c.stride,
                     .strideX = c.stride,
                     .dilationY = c.dilation,
                     .dilationX = c.dilation});
        c.kernel(trial.in, &trial.kernel, trial.bias, 1, trial.out);
        test::expectNear(trial.out.values(), trial.expected(), 1e-4f);
    }
}

/// Each product is rounded before it is added to the bias and those before.
TEST(Conv, NarrowKernelsRoundEachProduct) {
    for (const auto& [height, width] : {std::pair{1, 7}, {1, 5}, {1, 3}, {7, 1}, {5, 1}, {3, 1}, {2, 2}}) {
        Trial trial(
            {.in = 4, .height = 15, .width = 22, .out = 3, .kernelHeight = height, .kernelWidth = width});
        std::vector<float> wanted;
        for (int i = 0; i < 3 * pixelsOf(*trial.out); ++i) {
            const int o = i / pixelsOf(*trial.out), pixel = i % pixelsOf(*trial.out);
            // Starts with the bias, unlike the column form, which adds it at the end. The order
            // has to stay like this for the exact comparison.
            float sum = trial.bias->pfVectData[o];
            for (int k = 0; k < trial.kernel.iMatWth; ++k) {
                const int tap = k % (height * width);
                // Without border and with stride 1 the input can be read directly. For a 1 x 7
                // kernel, k = 9 is channel 1 and tap 2, two pixels to the right of the output's
                // position.
                sum += trial.kernel.pfMatData[o * trial.kernel.iMatWth + k] *
                       trial.in.at(k / (height * width), pixel / trial.out->iImgWth + tap / width,
                                   pixel % trial.out->iImgWth + tap % width);
            }
            wanted.push_back(sum);
        }
        ASSERT_EQ(trial(tov_conv_and_add_neon_Sgl), 0u);
        EXPECT_EQ(trial.out.values(), wanted) << height << " x " << width;
    }
}

TEST(Conv, EachAlgorithmGivesTheLayerOfOneGroup) {
    for (const auto layer : {tovConvInter_Sgl, qcNcnnConvInter_Sgl, qcQcnnConv1XX1Inter_Sgl, qcConv_c_Sgl}) {
        // With the border the input is 9 x 12, so the outputs are 9, 7 and 4 rows high.
        for (const int height : {1, 3, 6}) {
            Trial trial({.in = 3,
                         .height = 8,
                         .width = 11,
                         .out = 4,
                         .kernelHeight = height,
                         .kernelWidth = 3,
                         .pad = border(1, 0, 0, 1)});
            ASSERT_EQ(trial(layer), 0u);
            test::expectNear(trial.out.values(), trial.expected(), 1e-4f);
        }
    }
}

TEST(Conv, WinogradKernelsConvolveATile) {
    // One tile: 8 x 8 input pixels d, 6 x 6 outputs, Y = A^T (U . (B^T d B)) A.
    static constexpr double kB[8][8] = {
        {1, 0, -5.25, 0, 5.25, 0, -1, 0},      {0, 1, 1, -4.25, -4.25, 1, 1, 0},
        {0, -1, 1, 4.25, -4.25, -1, 1, 0},     {0, 0.5, 0.25, -2.5, -1.25, 2, 1, 0},
        {0, -0.5, 0.25, 2.5, -1.25, -2, 1, 0}, {0, 2, 4, -2.5, -5, 0.5, 1, 0},
        {0, -2, 4, 2.5, -5, -0.5, 1, 0},       {0, -1, 0, 5.25, 0, -5.25, 0, 1}};
    // The rows of both tables are those of the transposed matrices, so they can be used directly
    // as the left factor.
    static constexpr double kA[6][8] = {{1, 1, 1, 1, 1, 32, 32, 0}, {0, 1, -1, 2, -2, 16, -16, 0},
                                        {0, 1, 1, 4, 4, 8, 8, 0},   {0, 1, -1, 8, -8, 4, -4, 0},
                                        {0, 1, 1, 16, 16, 2, 2, 0}, {0, 1, -1, 32, -32, 1, -1, 1}};
    // A 3 x 3 kernel without border turns 8 x 8 into 6 x 6, exactly one tile. The bias is off
    // because the transforms below add none.
    Trial trial(
        {.in = 1, .height = 8, .width = 8, .out = 1, .kernelHeight = 3, .kernelWidth = 3, .bias = false});
    std::vector<float> transformed(64);
    const QCNNMAT to{8, 8, transformed.data()};
    qcConv3x3s1_Winograd64_Transform_Kernel_Neon_Sgl(&trial.kernel, 1, 1, &to);
    double product[8][8];
    for (int i = 0; i < 64; ++i) {
        double sum = 0;
        for (int k = 0; k < 64; ++k)
            sum += kB[i / 8][k / 8] * trial.in.at(0, k / 8, k % 8) * kB[i % 8][k % 8];
        // The transformed kernel is stored with rows and columns swapped: the product at row 0,
        // column 1 takes element 8, not 1.
        product[i / 8][i % 8] = sum * transformed[static_cast<size_t>(i % 8 * 8 + i / 8)];
    }
    std::vector<float> result;
    for (int i = 0; i < 36; ++i) {
        // Goes back from 64 products to one of the 36 pixels, with the row factor from i / 6 and
        // the column factor from i % 6.
        double sum = 0;
        for (int k = 0; k < 64; ++k) sum += kA[i / 6][k / 8] * product[k / 8][k % 8] * kA[i % 6][k % 8];
        result.push_back(static_cast<float>(sum));
    }
    // The tolerance is ten times that of the other tests, as factors of up to 32 in each direction
    // enlarge the rounding of the float kernel.
    test::expectNear(result, trial.expected(), 1e-3f);
}

}  // namespace
}  // namespace tov
