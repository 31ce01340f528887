/*
 * Convolves feature maps, with nearly all entry points meeting in `convolveLayer`, which checks
 * the border and the output size and then leaves the sums to `convolve`. The entry points differ
 * in what they check beforehand, whether they pass groups on, and which `Sum` they ask for. That
 * choice decides how products are rounded and when the bias is added, so it can change the last
 * bits of a result. `im2col_c_Sgl` stands apart: it lays the inputs of all windows out as a
 * matrix.
 */
#include "qcnn/kernels/conv.h"

#include "qcnn/kernels/border.h"
#include "qcnn/kernels/log.h"
#include "qcnn/kernels/maps.h"
#include "tensor/convolve.h"

namespace tov {
namespace {

// Starts from the border's window, so a border that is off leaves no trace in it.
Window windowOf(const QCNNCONVPARAM& p, const QCNNPAD& pad) {
    Window w = windowWithin(pad);
    w.height = p.iKnlHgt;
    w.width = p.iKnlWth;
    w.strideY = p.iStrideHgt;
    w.strideX = p.iStrideWth;
    w.dilationY = p.iDilationHgt;
    w.dilationX = p.iDilationWth;
    return w;
}

/// Output pixels along one side, in 64 bits because a prototype may hold anything.
int64_t outputSide(int64_t side, int64_t border, int kernel, int dilation, int stride) {
    // Guards the division below. The 0 then fails the comparison with any real output size.
    if (stride < 1) return 0;
    // A dilated kernel spans (kernel - 1) * dilation + 1 pixels, so 3 with dilation 2 spans 5. A
    // side of 224 with a border of 6, kernel 7 and stride 2 gives (230 - 7) / 2 + 1 = 112, as the
    // division drops the half step.
    return (side + border - ((kernel - int64_t{1}) * dilation + 1)) / stride + 1;
}

// Where the bias enters matters in floats. From a bias of 100000000, adding 3 twice changes
// nothing, as neighbouring floats are 8 apart there; adding 3 + 3 = 6 at the end gives 100000008.
enum class Sum {
    fused,    ///< from the bias on
    rounded,  ///< from the bias on, products rounded
    columns   ///< from 0 on, products rounded; the bias comes last
};

/// Networks were tested with sums that round each product for some shapes and not for others. Shapes that
/// aren't worth their own loops are summed as one product of matrices.
Sum sumFor(const QCNNCONVPARAM& p) {
    // Stride and dilation have one value for both directions, so a kernel whose two strides differ
    // never matches.
    struct Shape {
        int height, width, stride, dilation;
        Sum sum;
    };
    constexpr Sum fused = Sum::fused, rounded = Sum::rounded;
    // A change of an entry changes the output bits of networks with that shape. For example, 3 x 3
    // with stride 1 and dilation 2 is fused, while the same kernel with stride 2 and dilation 2
    // isn't listed and becomes `columns`.
    static constexpr Shape kDirect[] = {
        {1, 1, 1, 1, fused},   {1, 1, 2, 1, fused},   {2, 2, 1, 1, rounded}, {3, 3, 1, 1, fused},
        {3, 3, 1, 2, fused},   {3, 3, 1, 4, fused},   {3, 3, 1, 8, fused},   {3, 3, 2, 1, fused},
        {4, 4, 4, 1, fused},   {5, 5, 1, 1, fused},   {5, 5, 2, 1, fused},   {7, 7, 1, 1, fused},
        {7, 7, 2, 1, fused},   {1, 7, 1, 1, rounded}, {1, 5, 1, 1, rounded}, {1, 3, 1, 1, rounded},
        {7, 1, 1, 1, rounded}, {5, 1, 1, 1, rounded}, {3, 1, 1, 1, rounded}};
    for (const Shape& s : kDirect) {
        if (s.height == p.iKnlHgt && s.width == p.iKnlWth && s.stride == p.iStrideHgt &&
            s.stride == p.iStrideWth && s.dilation == p.iDilationHgt && s.dilation == p.iDilationWth)
            return s.sum;
    }
    return Sum::columns;
}

uint32_t convolveLayer(const QCNNIMG& in, const QCNNMAT& kernel, const QCNNVECT& bias,
                       const QCNNCONVPARAM& param, const QCNNPAD& pad, const QCNNIMG& out, int groups,
                       Sum sum) {
    if (pad.enPadTerm == 1) {
        if (const uint32_t word = checkPad(pad)) return word;
    }
    // A border that is described but not switched on doesn't count.
    const bool bordered = pad.enPadTerm == 1;
    // The sides of the border are widened before they are added, so that their sum can't overflow
    // either.
    const int64_t height = outputSide(in.iImgHgt, bordered ? int64_t{pad.iPadTop} + pad.iPadBottom : 0,
                                      param.iKnlHgt, param.iDilationHgt, param.iStrideHgt);
    const int64_t width = outputSide(in.iImgWth, bordered ? int64_t{pad.iPadLeft} + pad.iPadRight : 0,
                                     param.iKnlWth, param.iDilationWth, param.iStrideWth);
    // Compared in 64 bits, before the casts for the log could make a wrong size look right.
    // Nothing has been written to `out` at this point.
    if (out.iImgWth != width || out.iImgHgt != height) {
        QCNN_LOG("iOutImgW: %d, iOutImgW_: %d, iOutImgH: %d, iOutImgH_: %d \n", out.iImgWth,
                 static_cast<int>(width), out.iImgHgt, static_cast<int>(height));
        return 4;
    }
    // Null means no bias. The vector's data is left alone unless `iBiasTerm` is exactly 1.
    const float* const start = param.iBiasTerm == 1 ? bias.pfVectData : nullptr;
    // For `columns` the bias is held back, so the sums start from 0. Only `fused` skips the
    // rounding of single products; the other two share `separate`.
    const Status status = convolve(mapsOf(in), windowOf(param, pad), groups, kernel.pfMatData,
                                   sum == Sum::columns ? nullptr : start, mapsOf(out),
                                   sum == Sum::fused ? Rounding::fused : Rounding::separate);
    if (status != Status::ok) {
        QCNN_LOG("NULL == pfTmpBorderImg \n");
        return 3;
    }
    // The held-back bias is added once the sums are complete, which gives the order of rounding
    // that `columns` stands for.
    if (sum == Sum::columns && start) {
        add_bias_Sgl(out.pfImgData, out.iImgChnl, out.iImgWth, out.iImgHgt, out.iImgPitch, start);
    }
    return 0;
}

template <Form F>
uint32_t convolveGroups(const QCNNIMG* in, const QCNNMAT* kernel, const QCNNVECT* bias,
                        const QCNNCONVPARAM* param, const QCNNPAD* pad, const QCNNIMG* out) {
    // Has to come first, since `convolveLayer` reads all the records without testing the pointers.
    uint32_t word = tovParamCheck_Sgl(in, kernel, bias, param, pad, out);
    if (word) {
        QCNN_LOG(F == Form::vector ? "%x \n" : "tovParamCheck Err: %x \n", word);
        return word;
    }
    // The only call that passes `iGroup` on. The portable form rounds each product for every shape
    // while the vector form goes by the table, so their results may differ in the last bits.
    word = convolveLayer(*in, *kernel, *bias, *param, *pad, *out, param->iGroup,
                         F == Form::vector ? sumFor(*param) : Sum::rounded);
    if (word) QCNN_LOG("%x \n", word);
    return word;
}

/// One window without a border.
template <int H, int W, int kStride = 1, int kDilation = 1>
void convolveDirect(const QCNNIMG& in, const QCNNMAT& kernel, const QCNNVECT& bias, int biasTerm,
                    const QCNNIMG& out) {
    // Fields not set below stay 0. The empty border in the call has `enPadTerm` 0, which switches
    // it off.
    QCNNCONVPARAM param = {};
    param.iKnlHgt = H;
    param.iKnlWth = W;
    param.iStrideHgt = param.iStrideWth = kStride;
    param.iDilationHgt = param.iDilationWth = kDilation;
    param.iBiasTerm = biasTerm;
    convolveLayer(in, kernel, bias, param, {}, out, 1, sumFor(param));
}

}  // namespace
}  // namespace tov

#define CONVOLUTION_ARGS                                                                        \
    const QCNNIMG *in, const QCNNMAT *kernel, const QCNNVECT *bias, const QCNNCONVPARAM *param, \
        const QCNNPAD *pad, const QCNNIMG *out

uint32_t tov_conv_and_add_c_Sgl(CONVOLUTION_ARGS) {
    return tov::convolveGroups<tov::Form::portable>(in, kernel, bias, param, pad, out);
}
uint32_t tov_conv_and_add_neon_Sgl(CONVOLUTION_ARGS) {
    return tov::convolveGroups<tov::Form::vector>(in, kernel, bias, param, pad, out);
}
// Works as one group, whatever `iGroup` says, and tests no pointers. `bias` and `pad` have to be
// there even when the layer uses neither, because they are dereferenced here.
uint32_t tovConvInter_Sgl(CONVOLUTION_ARGS) {
    return tov::convolveLayer(*in, *kernel, *bias, *param, *pad, *out, 1, tov::sumFor(*param));
}
QCNN_ALSO(qcNcnnConvInter_Sgl, tovConvInter_Sgl);
QCNN_ALSO(qcQcnnConv1XX1Inter_Sgl, tovConvInter_Sgl);
// Rounds each product even for shapes that the table lists as fused, just as the portable grouped
// form does.
uint32_t qcConv_c_Sgl(CONVOLUTION_ARGS) {
    return tov::convolveLayer(*in, *kernel, *bias, *param, *pad, *out, 1, tov::Sum::rounded);
}
uint32_t tov_conv_colgemm_inter_Sgl(CONVOLUTION_ARGS) {
    if (!in || !kernel || !bias || !param || !out) {
        QCNN_LOG(" pstInputImg: %p pstKernel: %p, pstBias: %p, pstConvParam: %p, pstOutputImg: %p \n", in,
                 kernel, bias, param, out);
        return 2;
    }
    // Missing input samples get their own code, 514, apart from the 2 for a missing record.
    if (!in->pfImgData) {
        QCNN_LOG("%x \n", 514);
        return 514;
    }
    return tov::convolveLayer(*in, *kernel, *bias, *param, *pad, *out, 1, tov::Sum::columns);
}

// The variable arguments are height, width, stride and dilation. The last two may be left out and
// are then 1, by the defaults of `convolveDirect`.
#define DIRECT(name, ...)                                                                       \
    void name(const QCNNIMG* in, const QCNNMAT* kernel, const QCNNVECT* bias, int32_t biasTerm, \
              const QCNNIMG* out) {                                                             \
        tov::convolveDirect<__VA_ARGS__>(*in, *kernel, *bias, biasTerm, *out);                  \
    }
// Each shape in this list is also in the table of `sumFor`, so none of them falls back to
// `columns`. A new one that isn't in the table would.
DIRECT(qcConv1x1s1_neon_Sgl, 1, 1)
DIRECT(qcConv1x1s2_neon_Sgl, 1, 1, 2)
DIRECT(qcConv2x2s1_neon_Sgl, 2, 2)
DIRECT(qcConv3x3s1_neon_Sgl, 3, 3)
DIRECT(qcConv3x3s1d2_neon_Sgl, 3, 3, 1, 2)
DIRECT(qcConv3x3s1d4_neon_Sgl, 3, 3, 1, 4)
DIRECT(qcConv3x3s1d8_neon_Sgl, 3, 3, 1, 8)
DIRECT(qcConv3x3s2_neon_Sgl, 3, 3, 2)
DIRECT(qcConv4x4s4_neon_Sgl, 4, 4, 4)
DIRECT(qcConv5x5s1_neon_Sgl, 5, 5)
DIRECT(qcConv5x5s2_neon_Sgl, 5, 5, 2)
DIRECT(qcConv7x7s1_neon_Sgl, 7, 7)
DIRECT(qcConv7x7s2_neon_Sgl, 7, 7, 2)
DIRECT(qcConv5x1s1_neon_Sgl, 5, 1)

uint32_t im2col_c_Sgl(const float* src, int32_t channels, int32_t height, int32_t width, int32_t srcPitch,
                      int32_t kernelHeight, int32_t kernelWidth, int32_t strideY, int32_t strideX,
                      const QCNNPAD* pad, int32_t dilationY, int32_t dilationX, float* dst) {
    if (!src || !dst) {
        QCNN_LOG("%x \n", 514);
        return 514;
    }
    const bool bordered = pad->enPadTerm == 1;
    if (const uint32_t word = bordered ? tov::checkPad(*pad) : 0) return word;
    // With the border off this has no offset, so `left` and `top` take nothing away from the
    // positions below.
    const tov::Window border = tov::windowWithin(*pad);
    const int64_t outHeight = tov::outputSide(height, bordered ? pad->iPadTop + pad->iPadBottom : 0,
                                              kernelHeight, dilationY, strideY);
    const int outWidth = static_cast<int>(tov::outputSide(
        width, bordered ? pad->iPadLeft + pad->iPadRight : 0, kernelWidth, dilationX, strideX));
    // Without this test a kernel wider than the bordered input would pass a width of 0 or less to
    // `gatherRow` and move `dst` backwards.
    for (int c = 0; c < channels && outWidth > 0; ++c) {
        // The channel is already in the pointer, so this is a single plane and its pitch doesn't
        // matter.
        const tov::Maps<const float> plane{
            src + static_cast<ptrdiff_t>(c) * srcPitch, 1, height, width, 0, width};
        // Each kernel position gives one row of the matrix, with the value it meets in each
        // window. The order is channel, position, output row, output column, so `dst` needs
        // channels * kernel height * kernel width * output height * output width floats.
        for (int tap = 0; tap < kernelHeight * kernelWidth; ++tap) {
            // Position 5 of a 3 x 3 kernel is row 1, column 2. With dilation 2 and a border of 1,
            // the first window meets it at x = 2 * 2 - 1 = 3 and y = 1 * 2 - 1 = 1.
            const int x = tap % kernelWidth * dilationX - border.left;
            int y = tap / kernelWidth * dilationY - border.top;
            // `dst` is never set back, so the blocks of positions and channels follow each other
            // without gaps.
            for (int64_t row = 0; row < outHeight; ++row, y += strideY, dst += outWidth) {
                gatherRow(plane, border, x, y, strideX, outWidth, dst);
            }
        }
    }
    return 0;
}
QCNN_ALSO(im2col_neon_Sgl, im2col_c_Sgl);

void add_bias_Sgl(float* data, int32_t channels, int32_t width, int32_t height, int32_t pitch,
                  const float* bias) {
    for (int c = 0; c < channels; ++c, data += pitch) {
        // Only the width * height samples of a plane change; what lies between them and the next
        // plane, `pitch` floats on, stays as it was.
        for (int i = 0; i < width * height; ++i) data[i] += bias[c];
    }
}
