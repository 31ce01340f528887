/*
 * Multiplies maps by scales and adds an optional bias, alone or merged with a batch normalisation.
 * The Inter entries check shapes and data, returning 626 for missing data and 628 for sizes that
 * don't match, then call the same arithmetic that the Outplace entries reach without checks. The
 * Inplace entries pass one map as both input and output. Portable and vector forms share the
 * arithmetic, but differ in their logs and in one check of the pitch.
 */
#include "qcnn/kernels/scale.h"

#include "qcnn/kernels/log.h"
#include "qcnn/kernels/maps.h"

namespace tov {
namespace {

// A vector has a factor for each element, anything else one for each channel. With factor 2 and
// bias 1, a sample of 3 becomes 7.
void scaleMaps(const QCNNIMG& in, int biasTerm, const QCNNVECT& bias, const QCNNVECT& scale,
               const QCNNIMG& out) {
    const float* const factor = scale.pfVectData;
    // Only a term of exactly 1 turns the bias on; for other values the bias data is never looked
    // at.
    const float* const added = biasTerm == 1 ? bias.pfVectData : nullptr;
    if (in.iImgDim != 1) {
        affineMaps(in, out, [=](int c) { return ChannelLine{added ? added[c] : 0, factor[c]}; });
    } else if (added) {
        mapValues(pixelsOf(in), in.pfImgData, out.pfImgData,
                  [=](float x, int i) { return added[i] + factor[i] * x; });
    } else {
        mapValues(pixelsOf(in), in.pfImgData, out.pfImgData, [=](float x, int i) { return factor[i] * x; });
    }
}

// The caller has already compared the shapes and passes the verdict in fits; scales is there just
// for the log.
template <Form F>
uint32_t checkShapes(const QCNNIMG& in, int scales, const QCNNIMG& out, bool fits) {
    constexpr bool kLogs = F == Form::vector;
    if (!fits) {
        if (kLogs) {
            QCNN_LOG(
                "pstInpImg->iImgChnl: %d, pstOutImg->iImgChnl: %d, pstInpImg->iImgChnl: %d, "
                "pstScaleData->iVectLenth: %d, pstInpImg->iImgHgt: %d, pstOutImg->iImgHgt: %d, "
                "pstInpImg->iImgWth: %d, pstOutImg->iImgWth: %d",
                in.iImgChnl, out.iImgChnl, in.iImgChnl, scales, in.iImgHgt, out.iImgHgt, in.iImgWth,
                out.iImgWth);
        }
        return 628;
    }
    // Only the vector form refuses a pitch below 4, so the same small map can pass in the portable
    // form and return 628 here.
    if (kLogs && in.iImgPitch < 4) {
        QCNN_LOG("pstInpImg->iImgPitch: %d\n", in.iImgPitch);
        return 628;
    }
    return 0;
}

// The length is compared before the data pointer, so a bias that is wrong in both ways returns
// 628, not 626. logsLength silences only the message about the length, never the result.
template <Form F>
uint32_t checkBias(const QCNNIMG& in, const QCNNVECT* bias, bool perElement, bool logsLength) {
    if (!bias) return 626;
    // The match must be exact: a vector of 100 elements needs 100 biases, an image of 16 channels
    // needs 16.
    if (bias->iVectLenth != (perElement ? pixelsOf(in) : in.iImgChnl)) {
        if (logsLength && perElement && F == Form::portable) {
            QCNN_LOG("pstInpImg->iImgWth: %d, pstBiasData->iVectLenth: %d\n", in.iImgWth, bias->iVectLenth);
        } else if (logsLength) {
            QCNN_LOG("pstInpImg->iImgChnl: %d, pstBiasData->iVectLenth: %d\n", in.iImgChnl, bias->iVectLenth);
        }
        return 628;
    }
    if (!bias->pfVectData) {
        if (F == Form::vector) QCNN_LOG("pstBiasData->pfVectData: %p\n", bias->pfVectData);
        return 626;
    }
    return 0;
}

template <Form F>
uint32_t scaleLayer(const QCNNIMG* in, int biasTerm, const QCNNVECT* bias, const QCNNVECT* scale,
                    const QCNNIMG* out) {
    if (!in->pfImgData || !out->pfImgData || !scale->pfVectData) return 626;
    const bool perElement = in->iImgDim == 1;
    // For a vector the scale may be longer than the data, and the surplus is ignored. The bias has
    // no such leeway.
    const bool fits = sameShape(*in, *out) && (!perElement || scale->iVectLenth >= pixelsOf(*in));
    if (const uint32_t word = checkShapes<F>(*in, scale->iVectLenth, *out, fits)) return word;
    if (biasTerm == 1) {
        if (const uint32_t word = checkBias<F>(*in, bias, perElement, true)) return word;
    }
    // bias may be null while the term is off, so it is dereferenced only when the term is 1;
    // otherwise an empty record takes its place.
    scaleMaps(*in, biasTerm, biasTerm == 1 ? *bias : QCNNVECT{}, *scale, *out);
    return 0;
}

// Folds two steps into one line per channel: s * (offset + mult * x) + bias equals (offset * s +
// bias) + (mult * s) * x. With offset 1, mult 2, scale 3 and bias 4 the line is 7 + 6x, so 5
// becomes 37, the same as 3 * 11 + 4. A null bias adds nothing.
void normaliseAndScale(const QCNNIMG& in, const float* bias, const QCNNVECT& scale, const QCNNVECT& offset,
                       const QCNNVECT& mult, const QCNNIMG& out) {
    affineMaps(in, out, [&](int c) {
        const float s = scale.pfVectData[c], added = offset.pfVectData[c] * s;
        return ChannelLine{bias ? added + bias[c] : added, mult.pfVectData[c] * s};
    });
}

// Unlike scaleLayer, this has no case for single elements: whatever iImgDim says, factors go by
// channel.
template <Form F>
uint32_t normaliseAndScaleLayer(const QCNNIMG* in, int biasTerm, const QCNNVECT* bias, const QCNNVECT* scale,
                                const QCNNVECT* offset, const QCNNVECT* mult, const QCNNIMG* out) {
    if (!in->pfImgData || !out->pfImgData || !scale->pfVectData || !offset || !offset->pfVectData || !mult ||
        !mult->pfVectData) {
        return 626;
    }
    const int n = in->iImgChnl;
    // All three vectors need exactly one value per channel, because normaliseAndScale indexes them
    // with the same c.
    const bool fits =
        sameShape(*in, *out) && scale->iVectLenth == n && offset->iVectLenth == n && mult->iVectLenth == n;
    if (const uint32_t word = checkShapes<F>(*in, scale->iVectLenth, *out, fits)) return word;
    if (biasTerm == 1) {
        // Here perElement is false for vectors too, and only the vector form logs a wrong bias
        // length.
        if (const uint32_t word = checkBias<F>(*in, bias, false, F == Form::vector)) return word;
    }
    normaliseAndScale(*in, biasTerm == 1 ? bias->pfVectData : nullptr, *scale, *offset, *mult, *out);
    return 0;
}

}  // namespace
}  // namespace tov

using tov::Form;

uint32_t qcScaleInter_c_Sgl(const QCNNIMG* in, int32_t biasTerm, const QCNNVECT* bias, const QCNNVECT* scale,
                            const QCNNIMG* out) {
    return tov::scaleLayer<Form::portable>(in, biasTerm, bias, scale, out);
}
uint32_t qcScaleInter_neon_Sgl(const QCNNIMG* in, int32_t biasTerm, const QCNNVECT* bias,
                               const QCNNVECT* scale, const QCNNIMG* out) {
    return tov::scaleLayer<Form::vector>(in, biasTerm, bias, scale, out);
}
// Does the arithmetic of qcScaleInter_c_Sgl without its checks and returns nothing, so shapes,
// lengths and pointers must be right beforehand.
void qcScaleOutplace_c_Sgl(const QCNNIMG* in, int32_t biasTerm, const QCNNVECT* bias, const QCNNVECT* scale,
                           const QCNNIMG* out) {
    tov::scaleMaps(*in, biasTerm, biasTerm == 1 ? *bias : QCNNVECT{}, *scale, *out);
}
QCNN_ALSO(qcScaleOutplace_neon_Sgl, qcScaleOutplace_c_Sgl);
// Each sample is overwritten by its own result, so the unscaled map is gone afterwards.
void qcScaleInplace_c_Sgl(int32_t biasTerm, const QCNNVECT* bias, const QCNNVECT* scale, const QCNNIMG* map) {
    qcScaleOutplace_c_Sgl(map, biasTerm, bias, scale, map);
}
QCNN_ALSO(qcScaleInplace_neon_Sgl, qcScaleInplace_c_Sgl);

uint32_t qcBatchNormScaleInter_c_Sgl(const QCNNIMG* in, int32_t biasTerm, const QCNNVECT* bias,
                                     const QCNNVECT* scale, const QCNNVECT* offset, const QCNNVECT* mult,
                                     const QCNNIMG* out) {
    return tov::normaliseAndScaleLayer<Form::portable>(in, biasTerm, bias, scale, offset, mult, out);
}
uint32_t qcBatchNormScaleInter_neon_Sgl(const QCNNIMG* in, int32_t biasTerm, const QCNNVECT* bias,
                                        const QCNNVECT* scale, const QCNNVECT* offset, const QCNNVECT* mult,
                                        const QCNNIMG* out) {
    return tov::normaliseAndScaleLayer<Form::vector>(in, biasTerm, bias, scale, offset, mult, out);
}
// Requires what normaliseAndScaleLayer would have checked: equal shapes, and one scale, offset and
// mult per channel. bias may be null unless biasTerm is 1.
void qcBatchNormScaleOutplace_c_Sgl(const QCNNIMG* in, int32_t biasTerm, const QCNNVECT* bias,
                                    const QCNNVECT* scale, const QCNNVECT* offset, const QCNNVECT* mult,
                                    const QCNNIMG* out) {
    tov::normaliseAndScale(*in, biasTerm == 1 ? bias->pfVectData : nullptr, *scale, *offset, *mult, *out);
}
QCNN_ALSO(qcBatchNormScaleOutplace_neon_Sgl, qcBatchNormScaleOutplace_c_Sgl);
// The map serves as input and output, which works as long as each result depends only on the
// sample it replaces.
void qcBatchNormScaleInplace_c_Sgl(int32_t biasTerm, const QCNNVECT* bias, const QCNNVECT* scale,
                                   const QCNNVECT* offset, const QCNNVECT* mult, const QCNNIMG* map) {
    qcBatchNormScaleOutplace_c_Sgl(map, biasTerm, bias, scale, offset, mult, map);
}
QCNN_ALSO(qcBatchNormScaleInplace_neon_Sgl, qcBatchNormScaleInplace_c_Sgl);
