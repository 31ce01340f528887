// Fully connected layers, and convolutions with a kernel of the input's size.
#include "qcnn/kernels/kernels.h"
#include "test_map.h"

namespace tov {
namespace {

using test::Map;
using test::Vector;
using Floats = std::vector<float>;

// Each output is one matrix row times the flattened input, plus the bias if asked for. The shapes
// range from 9 inputs to 2639, as one long row, as single pixels in many channels, or as full
// maps.
TEST(Dense, EveryOutputSeesTheWholeInput) {
    struct Case {
        int channels, height, width, dim;
    };
    for (const Case& c : {Case{3, 5, 3, 3}, {1300, 1, 1, 3}, {7, 13, 29, 3}, {1, 1, 70, 1}, {1, 3, 3, 2}}) {
        Map in(c.channels, c.height, c.width), out(1, 1, 10);
        in->iImgDim = c.dim;
        // The values come in the order of channel, row and column, which is the order of the
        // weights within a matrix row.
        const Floats x = in.values();
        const int n = static_cast<int>(x.size());
        Vector weights(10 * n, 2), bias(10, 3);
        const QCNNMAT matrix{10, n, weights->pfVectData};
        for (const int biasTerm : {0, 1}) {
            for (const auto form : {qcFcInter_c_Sgl, qcFcInter_neon_Sgl}) {
                ASSERT_EQ(form(in, &matrix, bias, biasTerm, out), 0u);
                for (int o = 0; o < 10; ++o) {
                    // The reference adds in double, so the tolerance only has to cover the
                    // rounding of the float forms.
                    double sum = biasTerm ? bias->pfVectData[o] : 0;
                    for (int i = 0; i < n; ++i)
                        sum += double{x[static_cast<size_t>(i)]} * weights->pfVectData[o * n + i];
                    EXPECT_NEAR(out->pfImgData[o], sum, 1e-3) << n << " inputs";
                }
            }
        }
        // Ten outputs need ten bias values. The shorter length is refused even though the call
        // turns the bias off.
        bias->iVectLenth = 9;
        EXPECT_EQ(qcFcInter_neon_Sgl(in, &matrix, bias, 0, out), 132u);
    }
}

// The kernel is as large as the input, so each plane shrinks to one number. Output c uses only
// input plane c and row c of the kernel matrix, nine weights each.
TEST(Dense, WholeKernelsGiveOneValuePerChannel) {
    Map in(3, 3, 3), out(1, 1, 3), tooSmall(3, 2, 3);
    Vector weights(27), bias(3, 2);
    const QCNNMAT kernel{3, 9, weights->pfVectData};
    QCNNCONVPARAM param = {};
    param.iKnlHgt = param.iKnlWth = 3;
    param.iBiasTerm = 1;
    for (const auto form : {qcFullConv_c_Sgl, qcFullConv_neon_Sgl}) {
        ASSERT_EQ(form(in, &kernel, bias, &param, nullptr, out), 0u);
        for (int c = 0; c < 3; ++c) {
            float sum = bias->pfVectData[c];
            for (int i = 0; i < 9; ++i) sum += planeOf(*in, c)[i] * weights->pfVectData[9 * c + i];
            EXPECT_NEAR(out->pfImgData[c], sum, 1e-5f);
        }
        const Floats before = out.floats();
        // A map two rows high cannot hold a kernel of three. The refusal must come before anything
        // is written, which the copy taken above shows.
        EXPECT_EQ(form(tooSmall, &kernel, bias, &param, nullptr, out), 100u);
        EXPECT_EQ(out.floats(), before);
    }
}

}  // namespace
}  // namespace tov
