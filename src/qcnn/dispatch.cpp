/*
 * Turns the untyped record of a layer into a call of the kernel that computes it. Macros generate
 * a function for each kind of layer, in a C and mostly also a NEON form, which casts the record
 * and spreads its fields over the kernel's arguments. Where one call isn't enough, a helper first
 * picks the kernel by the shape of the data or checks the record. The two tables at the end hold
 * these functions in the same order, so one index finds the same layer in both. Results are words,
 * with 0 for success.
 */
#include "qcnn/dispatch.h"

#include <algorithm>

#include "qcnn/input_image.h"
#include "qcnn/kernels/kernels.h"
#include "qcnn/kernels/log.h"
#include "qcnn/layers.h"

namespace {

// Returns the word unchanged, so that it can wrap a kernel's call inside a return expression.
uint32_t logged(uint32_t word) {
    if (word) QCNN_LOG("%x \n", word);
    return word;
}

bool isVector(const QCNNIMG& map) { return map.iImgDim == 1; }
// A view and no copy: the vector's length is the map's width, and kernels write through it into
// the map's own data.
QCNNVECT vectorOf(const QCNNIMG& map) { return {map.iImgWth, map.pfImgData}; }

/// The kernel for images or the one for vectors, whichever the input is.
template <class Record, class ForImage, class ForVector, class... Rest>
uint32_t byDimension(const Record& r, ForImage image, ForVector vector, Rest... rest) {
    // The input alone decides, and the output is then read the same way. `rest` goes between the
    // two: for ReLU the call becomes image(&in, &slope, type, &out).
    if (!isVector(r.stInpImg)) return image(&r.stInpImg, rest..., &r.stOutImg);
    const QCNNVECT in = vectorOf(r.stInpImg), out = vectorOf(r.stOutImg);
    return vector(&in, rest..., &out);
}

// Chooses as byDimension does, but these kernels take the ratio after the output, so they can't go
// through it.
template <class Image, class Vector>
uint32_t dropOut(const QCNNDROPOUTPARAM& r, Image image, Vector vector) {
    if (!isVector(r.stInpImg)) return image(&r.stInpImg, &r.stOutImg, r.fDropRatio);
    const QCNNVECT in = vectorOf(r.stInpImg), out = vectorOf(r.stOutImg);
    return logged(vector(&in, &out, r.fDropRatio));
}

template <class Windows, class Image, class Vector>
uint32_t pool(const QCNNPOOLPARAM& r, Windows windows, Image whole, Vector toVector) {
    // Only the value 1 asks for global pooling. There the output's dimension decides, not the
    // input's, which is passed as an image in all three cases. An output with iImgDim 1 and
    // iImgWth 512 goes to `toVector` as a vector of 512 values.
    if (r.iGlobalPool != 1) return logged(windows(&r.stInpImg, &r, &r.stOutImg));
    if (!isVector(r.stOutImg)) return logged(whole(&r.stInpImg, &r, &r.stOutImg));
    const QCNNVECT out = vectorOf(r.stOutImg);
    return logged(toVector(&r.stInpImg, &r, &out));
}

/// Nothing tells how many rows are new, so the others are 0: no detection has such a score.
uint32_t detect(const QCNNDETECTIONOUTPUTPARAM& r) {
    const QCNNMAT& out = r.stOutMat;
    // This has to come before the kernel, which writes its rows over the zeros. The count is
    // widened before the product, so that large sizes don't overflow 32 bits; 100 rows of 6 clear
    // 600 floats.
    if (out.pfMatData) std::fill_n(out.pfMatData, int64_t{out.iMatHgt} * out.iMatWth, 0.0f);
    // The kernel takes the second input first, then the first and the third.
    return qcDetectionOutput_c_Sgl(&r.astInpMat[1], &r.astInpMat[0], &r.astInpMat[2], &r, &out);
}

// Returned by the two helpers below for a record they can't serve and also when their kernel
// fails; the kernel's own word is not passed on.
constexpr uint32_t kRefused = UINT32_MAX;

uint32_t upSample(const QCNNUPSAMPLEPARAM& r) {
    // The choice below rests on a single factor, so both strides have to agree.
    if (r.iStrideHgt != r.iStrideWth) {
        QCNN_LOG("[ERROR] The stride of height is not equal to the width in upsample.\n");
        return kRefused;
    }
    const int32_t by = r.iStrideHgt;
    // Four factors have a NEON kernel of their own; others fall back to the C kernel, which takes
    // the factor as an argument. Strides of 3 and 3 end there, with `by` 3.
    const auto kernel = by == 2    ? qcUpSampling2x2_neon_Sgl
                        : by == 4  ? qcUpSampling4x4_neon_Sgl
                        : by == 8  ? qcUpSampling8x8_neon_Sgl
                        : by == 16 ? qcUpSampling16x16_neon_Sgl
                                   : qcUpSampling_c_Sgl;
    if (!kernel(&r.stInpImg, by, by, &r.stUpWeight, &r.stOutImg)) return 0;
    // The kernel chosen above tells which message fits, as only the four special ones carry their
    // factor in the name.
    if (kernel == qcUpSampling_c_Sgl)
        QCNN_LOG("[ERROR] qcUpSampling_c\n");
    else
        QCNN_LOG("[ERROR] qcUpSampling%dx%d_neon\n", by, by);
    return kRefused;
}

// Both forms run the same C kernel; `unequal` only changes the layer's name in the message about
// unequal scales.
uint32_t unpool(const QCNNUNPOOLINGPARAM& r, const char* unequal) {
    // Zero is tested first, so scales of 2 and 0 are reported as a bad scale and not as unequal
    // ones.
    if (!r.iScaleHgt || !r.iScaleWth) {
        QCNN_LOG("[ERROR] The Scale of Unpooling!\n");
        return kRefused;
    }
    if (r.iScaleHgt != r.iScaleWth) {
        QCNN_LOG("[ERROR] The Scale of height is not equal to the width in %s.\n", unequal);
        return kRefused;
    }
    if (!qcUnpooling_c(&r.stInpImg0, &r.stInpImg1, &r.stPoolParam, nullptr, &r.stOutImg)) return 0;
    QCNN_LOG("[ERROR] qcUnpooling_c!\n");
    return kRefused;
}

}  // namespace

// The expression given to the macro uses the name `r`, which the macro declares. The cast from
// void* checks nothing, so the caller must pair each function with a record of its type. The
// expression is variadic because it may hold commas outside parentheses.
#define QCNN_DISPATCH(name, Record, ...)                          \
    uint32_t name(void* record) {                                 \
        [[maybe_unused]] auto& r = *static_cast<Record*>(record); \
        return __VA_ARGS__;                                       \
    }
/// Both forms, which differ only in the kernel that they call with the same arguments.
#define QCNN_DISPATCH_TWINS(c, neon, Record, cKernel, neonKernel, ...) \
    QCNN_DISPATCH(c, Record, logged(cKernel(__VA_ARGS__)))             \
    QCNN_DISPATCH(neon, Record, logged(neonKernel(__VA_ARGS__)))
// For layers with one kernel. The second name still has to exist, since QCNN_TABLE builds its
// names from the form.
#define QCNN_DISPATCH_SAME(c, neon, Record, kernel, ...) \
    QCNN_DISPATCH_TWINS(c, neon, Record, kernel, kernel, __VA_ARGS__)

// The twins paste a kernel's name directly before the argument list. One picked by a condition, as
// for convolution, therefore needs its own parentheses: without them the arguments would bind to
// the last name alone. Functions made by plain QCNN_DISPATCH log a word only where their
// expression does so. Concat reads the dimension from its first input, so its list must not be
// empty.
QCNN_DISPATCH_TWINS(qcBNLayerInter_c_Sgl, qcBNLayerInter_neon_Sgl, QCNNBNPARAM, qcBatchNormInter_c_Sgl,
                    qcBatchNormInter_neon_Sgl, &r.stInpImg, &r.stBnA, &r.stBnB, &r.stOutImg)
QCNN_DISPATCH_TWINS(qcBNScaleLayerInter_c_Sgl, qcBNScaleLayerInter_neon_Sgl, QCNNBNSCALEPARAM,
                    qcBatchNormScaleInter_c_Sgl, qcBatchNormScaleInter_neon_Sgl, &r.stInpImg, r.iBiasTerm,
                    &r.stBias, &r.stScale, &r.stOffset, &r.stMult, &r.stOutImg)
QCNN_DISPATCH_TWINS(qcConvLayerInter_c_Sgl, qcConvLayerInter_neon_Sgl, QCNNCONVPARAM,
                    (r.iConvType == 1 ? qcFullConv_c_Sgl : tov_conv_and_add_c_Sgl),
                    (r.iConvType == 1 ? qcFullConv_neon_Sgl : tov_conv_and_add_neon_Sgl), &r.stInpImg,
                    &r.stKnlMat, &r.stBias, &r, &r.stPad, &r.stOutImg)
QCNN_DISPATCH(qcDropOutLayerInter_c_Sgl, QCNNDROPOUTPARAM,
              dropOut(r, qcDropOutImgInter_c_Sgl, qcDropOutVecInter_c_Sgl))
QCNN_DISPATCH(qcDropOutLayerInter_neon_Sgl, QCNNDROPOUTPARAM,
              dropOut(r, qcDropOutImgInter_neon_Sgl, qcDropOutVecInter_neon_Sgl))
QCNN_DISPATCH_TWINS(qcEltwiseLayerInter_c_Sgl, qcEltwiseLayerInter_neon_Sgl, QCNNELTWISEPARAM,
                    qcEltWiseInter_c_Sgl, qcEltWiseInter_neon_Sgl, &r.stInpTens, &r.stCoeff, r.enEltOp,
                    &r.stOutTens)
QCNN_DISPATCH_TWINS(qcInnerProductLayerInter_c_Sgl, qcInnerProductLayerInter_neon_Sgl, QCNNFCPARAM,
                    qcFcInter_c_Sgl, qcFcInter_neon_Sgl, &r.stInpImg, &r.stWeightMat, &r.stBias, r.iBiasTerm,
                    &r.stOutImg)
QCNN_DISPATCH_TWINS(qcLrnLayerInter_c_Sgl, qcLrnLayerInter_neon_Sgl, QCNNLRNPARAM, qcLrn_c_Sgl,
                    qcLrn_neon_Sgl, &r.stInpImg, &r, &r.stOutImg)
QCNN_DISPATCH(qcPoolLayerInter_c_Sgl, QCNNPOOLPARAM,
              pool(r, qcPooling_c_Sgl, qcGolbalPoolingImg_c_Sgl, qcGolbalPoolingVec_c_Sgl))
QCNN_DISPATCH(qcPoolLayerInter_neon_Sgl, QCNNPOOLPARAM,
              pool(r, qcPooling_neon_Sgl, qcGolbalPoolingImg_neon_Sgl, qcGolbalPoolingVec_neon_Sgl))
QCNN_DISPATCH(qcReluLayerInter_c_Sgl, QCNNRELUPARAM,
              logged(byDimension(r, qcReluImgC_Sgl, qcReluVecC_Sgl, &r.stSlope, r.enReluType)))
QCNN_DISPATCH(qcReluLayerInter_neon_Sgl, QCNNRELUPARAM,
              logged(byDimension(r, qcReluImgNeon_Sgl, qcReluVecNeon_Sgl, &r.stSlope, r.enReluType)))
QCNN_DISPATCH_TWINS(qcSoftMaxLayerInter_c_Sgl, qcSoftMaxLayerInter_neon_Sgl, QCNNSOFTMAXPARAM,
                    qcSoftMaxInterImg_c_Sgl, qcSoftMaxInterImg_neon_Sgl, &r.stInpImg, &r.stOutImg,
                    static_cast<uint32_t>(r.stInpImg.iImgDim), r.enSoftMaxAxis)
QCNN_DISPATCH_TWINS(qcDeconvLayerInter_c_Sgl, qcDeconvLayerInter_neon_Sgl, QCNNDECONVPARAM, qcDeconv_c_Sgl,
                    tovDeConvInter_neon, &r.stInpImg, &r.stKnlMat, &r.stBias, &r.stPad, &r, &r.stOutImg)
QCNN_DISPATCH(qcInpImgLayerInter_c_Sgl, QCNNINPIMGPARAM,
              qcInpImgInter_c_Sgl(r.iExtChnl, r.iExtWth, r.iExtHgt, r.pvdExtData, r.enPixelFmt,
                                  r.enExtPixelFmt, &r.stMeanNorm, &r.stOutImg))
QCNN_DISPATCH(qcInpImgLayerInter_neon_Sgl, QCNNINPIMGPARAM,
              qcInpImgInter_neon_Sgl(r.iExtChnl, r.iExtWth, r.iExtHgt, r.pvdExtData, r.enPixelFmt,
                                     r.enExtPixelFmt, &r.stMeanNorm, &r.stOutImg))
QCNN_DISPATCH_SAME(qcConcatLayerInter_c_Sgl, qcConcatLayerInter_neon_Sgl, QCNNCONCATPARAM, qcConcat_inter_Sgl,
                   &r.stInpTens, r.stInpTens.pstTensData[0].iImgDim, r.iAxis, &r.stOutImg)
QCNN_DISPATCH_TWINS(qcScaleLayerInter_c_Sgl, qcScaleLayerInter_neon_Sgl, QCNNSCALEPARAM, qcScaleInter_c_Sgl,
                    qcScaleInter_neon_Sgl, &r.stInpImg, r.iBiasTerm, &r.stBias, &r.stScale, &r.stOutImg)
QCNN_DISPATCH_SAME(qcRoiPoolingLayerInter_c_Sgl, qcRoiPoolingLayerInter_neon_Sgl, QCNNROIPOOLPARAM,
                   qcRoiPooling_c_Sgl, &r.stInpImg0, &r.stInpImg1, r.stHead, &r.stOutImg)
QCNN_DISPATCH(qcSigmoidLayerInter_c_Sgl, QCNNSIGMOIDPARAM,
              logged(byDimension(r, qcSigmoidImg_c_Sgl, qcSigmoidVec_c_Sgl)))
QCNN_DISPATCH(qcSigmoidLayerInter_neon_Sgl, QCNNSIGMOIDPARAM,
              logged(byDimension(r, qcSigmoidImg_neon_Sgl, qcSigmoidVec_neon_Sgl)))
QCNN_DISPATCH_SAME(qcSliceLayerInter_c_Sgl, qcSliceLayerInter_neon_Sgl, QCNNSLICEPARAM, qcSlice_inter_Sgl,
                   &r.stInpImg, r.iDims, r.iAxis, nullptr, &r.stOutTens)
QCNN_DISPATCH(qcUpSampleLayerInter_c_Sgl, QCNNUPSAMPLEPARAM,
              logged(qcUpSampling_c_Sgl(&r.stInpImg, r.iStrideWth, r.iStrideHgt, &r.stUpWeight, &r.stOutImg)))
QCNN_DISPATCH(qcUpSampleLayerInter_neon_Sgl, QCNNUPSAMPLEPARAM, upSample(r))
QCNN_DISPATCH_TWINS(qcNormalizeLayerInter_c_Sgl, qcNormalizeLayerInter_neon_Sgl, QCNNNORMALIZEPARAM,
                    qcNormalize_c, qcNormalize_neon, &r.stInpImg, &r, &r.stOutImg)
QCNN_DISPATCH_SAME(qcFlattenLayerInter_c_Sgl, qcFlattenLayerInter_neon_Sgl, QCNNFLATTENPARAM, qcFlatten_c_Sgl,
                   &r.stInpImg, r.iAxis, r.iEndAxis, &r.stOutImg)
QCNN_DISPATCH(qcDetectionOutputLayerInter_c_Sgl, QCNNDETECTIONOUTPUTPARAM, detect(r))
QCNN_DISPATCH(qcReshapeLayerInter_c_Sgl, QCNNRESHAPEPARAM, qcReshape_c_Sgl(&r.stInpImg, &r.stOutImg))
QCNN_DISPATCH_SAME(qcPriorBoxLayerInter_c_Sgl, qcPriorBoxLayerInter_neon_Sgl, QCNNPRIORBOXPARAM,
                   qcPriorBox_c_Sgl, &r.stInpImg0, &r.stInpImg1, &r, &r.stMinSizesVec, &r.stMaxSizesVec,
                   &r.stAspectRatiosVec, &r.stOutImg)
QCNN_DISPATCH_SAME(qcChnlShuffleLayerInter_c_Sgl, qcChnlShuffleLayerInter_neon_Sgl, QCNNSHUFFLECHANNELPARAM,
                   qcShuffle_Channel_c_Sgl, &r.stInpImg, r.iGroup, &r.stOutImg)
QCNN_DISPATCH(qcUnpoolingLayerInter_c_Sgl, QCNNUNPOOLINGPARAM, unpool(r, "upsample"))
QCNN_DISPATCH(qcUnpoolingLayerInter_neon_Sgl, QCNNUNPOOLINGPARAM, unpool(r, "unpooling"))
QCNN_DISPATCH_SAME(qcPermuteLayerInter_c_Sgl, qcPermuteLayerInter_neon_Sgl, QCNNPERMUTEPARAM, qcPermute_c_Sgl,
                   &r.stInpImg, r.iOrder, &r.stOutImg)
QCNN_DISPATCH_TWINS(qcResizeBilinearLayerInter_c_Sgl, qcResizeBilinearLayerInter_neon_Sgl,
                    QCNNRESIZEBILINEARPARAM, qcResizeBilinear_c, qcResizeBilinear_neon, &r.stInpImg,
                    r.iResizeMode, &r.stOutImg)
QCNN_DISPATCH_SAME(qcProposalLayerInter_c_Sgl, qcProposalLayerInter_neon_Sgl, QCNNPROPOSALPARAM, qcProposal_c,
                   &r.stInpImg0, &r.stInpImg1, &r.stInpImg2, &r, &r.stOutImg)

#define QCNN_TABLE(form)                                                                                    \
    {                                                                                                       \
        qcBNLayerInter_##form##_Sgl, qcConvLayerInter_##form##_Sgl, qcDropOutLayerInter_##form##_Sgl,       \
            qcEltwiseLayerInter_##form##_Sgl, qcInnerProductLayerInter_##form##_Sgl,                        \
            qcLrnLayerInter_##form##_Sgl, qcPoolLayerInter_##form##_Sgl, qcReluLayerInter_##form##_Sgl,     \
            qcSoftMaxLayerInter_##form##_Sgl, qcDeconvLayerInter_##form##_Sgl,                              \
            qcInpImgLayerInter_##form##_Sgl, qcConcatLayerInter_##form##_Sgl,                               \
            qcScaleLayerInter_##form##_Sgl, qcRoiPoolingLayerInter_##form##_Sgl,                            \
            qcSigmoidLayerInter_##form##_Sgl, nullptr, qcUpSampleLayerInter_##form##_Sgl,                   \
            qcSliceLayerInter_##form##_Sgl, qcNormalizeLayerInter_##form##_Sgl,                             \
            qcFlattenLayerInter_##form##_Sgl, qcDetectionOutputLayerInter_c_Sgl, qcReshapeLayerInter_c_Sgl, \
            nullptr, qcPriorBoxLayerInter_##form##_Sgl, qcChnlShuffleLayerInter_##form##_Sgl,               \
            qcUnpoolingLayerInter_##form##_Sgl, qcPermuteLayerInter_##form##_Sgl,                           \
            qcResizeBilinearLayerInter_##form##_Sgl, qcProposalLayerInter_##form##_Sgl                      \
    }

uint32_t (*const apfLayerNeonFunc_Sgl[38])(void*) = QCNN_TABLE(neon);
// Positions are the interface: batch normalisation is 0, convolution 1, proposal 28, and moving an
// entry changes what an index runs in both tables. Places 15 and 22 are null, and so are 29 to 37,
// which the list leaves to zero initialisation, so a caller has to test the pointer before the
// call. Detection output and reshape, at 20 and 21, have only a C form, which stands in the NEON
// table too.
uint32_t (*const apfLayerCFunc_Sgl[38])(void*) = QCNN_TABLE(c);
