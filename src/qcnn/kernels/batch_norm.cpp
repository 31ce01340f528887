/*
 * Shifts and scales maps by coefficients that belong to a channel or to a single element. The
 * `Inter` functions go through `batchNormalise`, which checks the arguments and picks the loop by
 * the number of dimensions. The others call the same loops directly, so their callers must have
 * matched the shapes and lengths beforehand. The in-place ones pass one map as both source and
 * target.
 */
#include "qcnn/kernels/batch_norm.h"

#include "qcnn/kernels/log.h"
#include "qcnn/kernels/maps.h"

namespace tov {
namespace {

void normaliseMaps(const QCNNIMG& in, const QCNNVECT& a, const QCNNVECT& b, const QCNNIMG& out) {
    affineMaps(in, out, [&](int c) { return ChannelLine{a.pfVectData[c], b.pfVectData[c]}; });
}

void normaliseVector(const QCNNIMG& in, const QCNNVECT& a, const QCNNVECT& b, const QCNNIMG& out) {
    const float *const added = a.pfVectData, *const factor = b.pfVectData;
    // The coefficient has the same index as the value: a 1, b 2 and x 3 give 7.
    mapValues(pixelsOf(in), in.pfImgData, out.pfImgData,
              [=](float x, int i) { return added[i] + factor[i] * x; });
}

uint32_t batchNormalise(const QCNNIMG* in, const QCNNVECT* a, const QCNNVECT* b, const QCNNIMG* out) {
    if (!in || !a || !b || !out || !in->pfImgData || !a->pfVectData || !b->pfVectData || !out->pfImgData) {
        return 98;
    }
    // An image needs one a and b for each channel, a vector one for each element: 64 channels of 8
    // x 8 need 64, a vector of 128 needs 128.
    const bool image = in->iImgDim == 3;
    const int coefficients = image ? in->iImgChnl : pixelsOf(*in);
    // The loops take their bounds from the input alone, so a shorter coefficient vector or another
    // output shape must be refused here.
    if (!sameShape(*in, *out) || a->iVectLenth != coefficients || b->iVectLenth != coefficients) return 100;
    (image ? normaliseMaps : normaliseVector)(*in, *a, *b, *out);
    return 0;
}

}  // namespace
}  // namespace tov

uint32_t qcBatchNormInter_c_Sgl(const QCNNIMG* in, const QCNNVECT* a, const QCNNVECT* b, const QCNNIMG* out) {
    return tov::batchNormalise(in, a, b, out);
}
uint32_t qcBatchNormInter_neon_Sgl(const QCNNIMG* in, const QCNNVECT* a, const QCNNVECT* b,
                                   const QCNNIMG* out) {
    const uint32_t word = tov::batchNormalise(in, a, b, out);
    if (word) QCNN_LOG("%x \n", word);
    return word;
}
void qcBatchNormOutplace_c_Sgl(const QCNNIMG* in, const QCNNVECT* a, const QCNNVECT* b, const QCNNIMG* out) {
    tov::normaliseMaps(*in, *a, *b, *out);
}
QCNN_ALSO(qcBatchNormOutplace_neon_Sgl, qcBatchNormOutplace_c_Sgl);
void qcBatchNormOutplaceVec_c_Sgl(const QCNNIMG* in, const QCNNVECT* a, const QCNNVECT* b,
                                  const QCNNIMG* out) {
    tov::normaliseVector(*in, *a, *b, *out);
}
QCNN_ALSO(qcBatchNormOutplaceVec_neon_Sgl, qcBatchNormOutplaceVec_c_Sgl);
void qcBatchNormInplace_c_Sgl(const QCNNVECT* a, const QCNNVECT* b, const QCNNIMG* map) {
    tov::normaliseMaps(*map, *a, *b, *map);
}
QCNN_ALSO(qcBatchNormInplace_neon_Sgl, qcBatchNormInplace_c_Sgl);
void qcBatchNormInplaceVec_c_Sgl(const QCNNVECT* a, const QCNNVECT* b, const QCNNIMG* map) {
    // Source and target may be the same here, because each value depends only on the one at its
    // own index.
    tov::normaliseVector(*map, *a, *b, *map);
}
QCNN_ALSO(qcBatchNormInplaceVec_neon_Sgl, qcBatchNormInplaceVec_c_Sgl);
