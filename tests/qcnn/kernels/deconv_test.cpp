/*
 * Checks transposed convolutions against a slow reference sum, and tests the matrix product,
 * column folding and weight reordering that belong to them by themselves. A Layer gives the shape,
 * Trial builds matching buffers and parameters from it, runs any function with the general
 * signature and computes the reference from the same buffers. Tests may change a Trial between
 * construction and call, since the arguments are taken from its members each time. The remaining
 * tests cover refused arguments and failing allocations, where the returned word and the untouched
 * output matter.
 */
#include "qcnn/kernels/deconv.h"

#include "support/fail.h"
#include "test_map.h"

namespace tov {
namespace {

using test::Map;
using test::Vector;
using Floats = std::vector<float>;

// The tests fill this with braced lists, so the order of the fields matters, and trailing fields
// that a list leaves out take the defaults: one group, no dilation, no border, bias on.
struct Layer {
    int in, height, width, out, kernelHeight, kernelWidth, strideY, strideX;
    int groups = 1, dilation = 1;
    QCNNPAD pad = {};
    int bias = 1;
};

struct Trial {
    // The output size is stride * (input - 1) + dilation * (kernel - 1) + 1 less the border on
    // both sides. Height 4 with kernel 3, stride 2 and a border of 1 gives 2 * 3 + 2 + 1 - 2 = 7.
    // Weights hold one kernel for each output channel and each input channel of its group. The
    // matrix header points into the weights, so they must be declared, and thereby built, before
    // it.
    explicit Trial(const Layer& layer)
        : l(layer),
          in(l.in, l.height, l.width),
          weights(l.out * l.in / l.groups * l.kernelHeight * l.kernelWidth, 2),
          bias(l.out, 3),
          out(l.out,
              l.strideY * (l.height - 1) + l.dilation * (l.kernelHeight - 1) + 1 - l.pad.iPadTop -
                  l.pad.iPadBottom,
              l.strideX * (l.width - 1) + l.dilation * (l.kernelWidth - 1) + 1 - l.pad.iPadLeft -
                  l.pad.iPadRight,
              4),
          kernel{l.out, weights->iVectLenth / l.out, weights->pfVectData} {
        param.iKnlHgt = l.kernelHeight;
        param.iKnlWth = l.kernelWidth;
        param.iStrideHgt = l.strideY;
        param.iStrideWth = l.strideX;
        param.iDilationHgt = param.iDilationWth = l.dilation;
        param.iBiasTerm = l.bias;
        param.iGroup = l.groups;
        // The vector form refuses the value 3 here, while the portable form accepts it; see
        // Refusals.
        param.enFramework = 0xAA;
    }
    template <class F>
    uint32_t operator()(F f) {
        return f(in, &kernel, bias, &l.pad, &param, out);
    }
    /// Every input pixel adds to all output pixels that its kernel covers.
    Floats expected() {
        Map sum(l.out, out->iImgHgt, out->iImgWth);
        // Channels per group on either side. With 4 inputs, 6 outputs and 2 groups these are 2 and
        // 3, so output 4 is in group 4 / 3 = 1 and reads input channels 2 and 3.
        const int from = l.in / l.groups, to = l.out / l.groups;
        for (int o = 0; o < l.out; ++o) {
            // Each plane starts at its bias, or at 0 when the layer has none; the bias vector
            // exists in both cases.
            std::fill_n(planeOf(*sum, o), pixelsOf(*sum), l.bias ? bias->pfVectData[o] : 0);
            // One counter stands for five nested loops, kernel column fastest, then kernel row, x,
            // y and channel. For a 2 x 2 kernel on a map 5 wide and 4 high, i = 27 is column 1,
            // row 1 and pixel 6, which is x = 1, y = 1 in channel 0; at stride 2 without border it
            // lands on (3, 3).
            for (int i = 0; i < from * l.height * l.width * l.kernelHeight * l.kernelWidth; ++i) {
                const int column = i % l.kernelWidth, row = i / l.kernelWidth % l.kernelHeight;
                const int pixel = i / (l.kernelWidth * l.kernelHeight);
                const int x = pixel % l.width, y = pixel / l.width % l.height,
                          c = pixel / (l.width * l.height);
                const int toX = x * l.strideX + column * l.dilation - l.pad.iPadLeft;
                const int toY = y * l.strideY + row * l.dilation - l.pad.iPadTop;
                // The border is cut off the output, so products that land in it are dropped rather
                // than moved to the edge.
                if (toX < 0 || toY < 0 || toX >= sum->iImgWth || toY >= sum->iImgHgt) continue;
                sum.at(o, toY, toX) +=
                    in.at(o / to * from + c, y, x) *
                    weights->pfVectData[((o * from + c) * l.kernelHeight + row) * l.kernelWidth + column];
            }
        }
        return sum.values();
    }

    Layer l;
    Map in;
    Vector weights, bias;
    Map out;
    QCNNMAT kernel;
    QCNNDECONVPARAM param = {};
};

// The layers vary kernel, stride, groups, dilation, border and bias, and both general forms have
// to match the reference on each of them.
TEST(Deconv, BothFormsEqualThePlainSum) {
    const QCNNPAD ones{1, 1, 1, 1, 0, 1, 0};
    for (const Layer& l : {Layer{1, 1, 1, 1, 2, 2, 2, 2},
                           {3, 4, 5, 2, 2, 2, 2, 2},
                           {3, 4, 5, 3, 3, 3, 2, 2, 1, 1, ones},
                           {2, 6, 3, 3, 4, 4, 1, 1},
                           {4, 5, 5, 4, 4, 4, 2, 2, 4, 1, ones},
                           {4, 5, 5, 6, 4, 4, 2, 2, 2},
                           {3, 5, 9, 40, 5, 5, 1, 1, 1, 1, {2, 0, 1, 3, 0, 1, 0}},
                           {2, 5, 6, 2, 2, 2, 2, 1},
                           {2, 5, 6, 2, 3, 3, 3, 2, 1, 2, ones, 0},
                           {2, 5, 6, 2, 1, 1, 3, 3}}) {
        Trial t(l);
        for (const auto form : {qcDeconv_c_Sgl, tovDeConvInter_neon}) {
            // Wipes the buffer before each form, so that the second cannot pass on the first one's
            // result and a form that adds to old content is noticed.
            std::fill_n(t.out->pfImgData, t.out.floats().size(), 99.0f);
            ASSERT_EQ(t(form), 0u) << l.kernelHeight << " stride " << l.strideY;
            test::expectNear(t.out.values(), t.expected(), 1e-4f);
        }
    }
}

// These functions take neither border nor stride, so the layer has to have no border and the
// stride that belongs to the function. The general vector entry runs on the same layers.
TEST(Deconv, FixedKernelsAreLayersWithoutBorder) {
    struct Case {
        decltype(&qcDeConv3x3S2_Sgl) kernel;
        int side, stride;
    };
    for (const Case& c : {Case{qcDeConv2x2S2_Sgl, 2, 2},
                          {qcDeConv3x3S1_Sgl, 3, 1},
                          {qcDeConv3x3S2_Sgl, 3, 2},
                          {qcDeConv4x4S1_Sgl, 4, 1},
                          {qcDeConv4x4S2_Sgl, 4, 2},
                          {qcDeConv4x4S4_Sgl, 4, 4}}) {
        Trial t({3, 4, 6, 3, c.side, c.side, c.stride, c.stride});
        ASSERT_EQ(c.kernel(t.in, &t.kernel, t.bias, 1, t.out), 0u);
        test::expectNear(t.out.values(), t.expected(), 1e-4f);
        ASSERT_EQ(t(qcDeconv_neon_Sgl), 0u);
        test::expectNear(t.out.values(), t.expected(), 1e-4f);
    }
    // Three groups over three channels: each output plane comes from the input plane of the same
    // number. The final argument 3 equals both the channel and the group count.
    Trial each({3, 4, 6, 3, 4, 4, 2, 2, 3});
    ASSERT_EQ(qcDeConv4x4S2_dp(each.in, &each.kernel, each.bias, 1, each.out, 3), 0u);
    test::expectNear(each.out.values(), each.expected(), 1e-4f);
}

/// Others are split by their callers.
TEST(Deconv, TakesWholeDepthwiseAndDilatedLayers) {
    for (const Layer& l :
         {Layer{4, 5, 6, 4, 4, 4, 2, 2, 4}, {4, 5, 6, 4, 4, 4, 2, 2, 4, 2}, {4, 5, 6, 2, 3, 3, 1, 1, 2, 2}}) {
        Trial t(l);
        ASSERT_EQ(t(qcDeconv_neon_Sgl), 0u);
        test::expectNear(t.out.values(), t.expected(), 1e-4f);
    }
}

TEST(Deconv, Refusals) {
    const Layer good{4, 5, 5, 6, 3, 3, 2, 2, 2};
    // Applies one change to a fresh good trial, so that changes don't add up, and returns the
    // words of the portable and the vector form in this order. A braced list is evaluated from
    // left to right, so the portable form runs first.
    const auto wordsAfter = [&](auto change) {
        Trial t(good);
        change(t);
        const Floats before = t.out.floats();
        const std::pair<uint32_t, uint32_t> words{t(qcDeconv_c_Sgl), t(tovDeConvInter_neon)};
        // If just one form refuses, the other has written its result, so the output can be
        // compared only when both refuse.
        if (words.first && words.second) {
            EXPECT_EQ(t.out.floats(), before);
        }
        return words;
    };
    const auto both = [](uint32_t a, uint32_t b) { return std::pair<uint32_t, uint32_t>{a, b}; };
    EXPECT_EQ(wordsAfter([](Trial&) {}), both(0, 0));
    EXPECT_EQ(wordsAfter([](Trial& t) { t.kernel.pfMatData = nullptr; }), both(531, 531));
    EXPECT_EQ(wordsAfter([](Trial& t) { t.param.enFramework = 3; }), both(0, 532));
    // Smaller than what the kernel makes, with the border off: it used to be overrun.
    EXPECT_EQ(wordsAfter([](Trial& t) { t.out->iImgWth -= 1; }), both(532, 532));
    EXPECT_EQ(wordsAfter([](Trial& t) { t.param.iStrideWth = 0; }), both(532, 532));
    // Six output channels can't be split into four groups. Only the portable form's word is
    // compared here.
    EXPECT_EQ(wordsAfter([](Trial& t) { t.param.iGroup = 4; }).first, 532u);

    Trial t(good);
    // Lets the first allocation fail, then the second, and so on, until a run gets through without
    // reaching the failing one. That way the number of allocations need not be known here.
    for (int n = 1;; ++n) {
        const test::FailAllocation fail(n);
        const uint32_t word = t(tovDeConvInter_neon);
        if (!fail.happened()) break;
        EXPECT_EQ(word, 531u);
    }
}

// Compared without tolerance: float addition rounds at each step, so the product must add its
// terms by rising k to give the same bits. The result starts at 5, which shows that it is
// overwritten and not added to.
TEST(Deconv, ProductSumsInTheOrderOfKAtEverySize) {
    struct Size {
        int m, k, n;
    };
    for (const Size& s : {Size{5, 7, 1}, {6, 999, 5}, {3, 1000, 9}, {4, 3, 1001}, {9, 130, 97}}) {
        const Floats a = Vector(s.m * s.k, 1).values(), b = Vector(s.k * s.n, 2).values();
        Floats r(static_cast<size_t>(s.m * s.n), 5), expected;
        sgemm_neon_Sgl(a.data(), b.data(), r.data(), s.m, s.k, s.n);
        for (int i = 0; i < s.m * s.n; ++i) {
            float sum = 0;
            for (int k = 0; k < s.k; ++k)
                sum += a[static_cast<size_t>(i / s.n * s.k + k)] * b[static_cast<size_t>(k * s.n + i % s.n)];
            expected.push_back(sum);
        }
        EXPECT_EQ(r, expected) << s.m << " x " << s.k << " x " << s.n;
    }
}

TEST(Deconv, ColumnsAddUpToPlanes) {
    // One input pixel more to the right than below; kernel 2 x 2, stride 1.
    const Floats columns{1, 2, 10, 20, 100, 200, 1000, 2000};
    Floats out(6, 9);
    // The buffer holds one row for each kernel position with one value per input pixel. The second
    // output value is 2, from pixel 1 at kernel position (0, 0), plus 10, from pixel 0 at (0, 1),
    // which gives 12. The nines in the output must be cleared first.
    col2im_c_Sgl(columns.data(), 1, 2, 3, 2, 2, 0, 0, 0, 0, 1, 1, out.data());
    EXPECT_EQ(out, Floats({1, 12, 20, 100, 1200, 2000}));
}

TEST(Deconv, KernelsChangeTheOrderOfChannels) {
    const Floats src{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
    Floats dst(12);
    // Each half of the source is a 2 x 3 table, 1 2 3 over 4 5 6, that comes out transposed as 1
    // 4, 2 5, 3 6. With 0 as the last argument the values are copied in their order.
    ASSERT_EQ(qcDeconvWeight_caffe2qcnn_Sgl(src.data(), dst.data(), 2, 3, 2, 1, 1, 1), 0u);
    EXPECT_EQ(dst, Floats({1, 4, 2, 5, 3, 6, 7, 10, 8, 11, 9, 12}));
    ASSERT_EQ(qcDeconvWeight_caffe2qcnn_Sgl(src.data(), dst.data(), 2, 3, 2, 1, 1, 0), 0u);
    EXPECT_EQ(dst, src);
    EXPECT_EQ(qcDeconvWeight_caffe2qcnn_Sgl(nullptr, dst.data(), 2, 3, 2, 1, 1, 1), 531u);
}

}  // namespace
}  // namespace tov
