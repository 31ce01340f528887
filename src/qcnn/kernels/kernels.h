// What the engine calls: one kernel for each kind of layer, as a portable form (`_c`) and a vector form
// (`_neon`). Each returns 0, or a word that says what was wrong; the engine passes it on.
//
// The engine sees to it that maps have the described sizes and their data. A kernel checks what else it
// relies on.
#pragma once

#include <cstdint>

#include "qcnn/kernels/records.h"
#include "tovalin/export.h"

TOV_C_BEGIN

/// Aligned to 16 bytes, with 8 readable bytes behind it. Null when memory is exhausted.
TOV_API void* qcFastMalloc_Align16Byte_Sgl(uint64_t size);
/// Null is ignored.
TOV_API void qcFastFree_Align16Byte_Sgl(void* block);

// One declaration, and one for a pair of twins.
#define QCNN_KERNEL(name, ...) TOV_API uint32_t name(__VA_ARGS__)
#define QCNN_KERNELS(c, neon, ...) \
    QCNN_KERNEL(c, __VA_ARGS__);   \
    QCNN_KERNEL(neon, __VA_ARGS__)

// ---- may work in place: `out` has the data of `in` ----

/// y = a + b x
QCNN_KERNELS(qcBatchNormInter_c_Sgl, qcBatchNormInter_neon_Sgl, const QCNNIMG* in, const QCNNVECT* a,
             const QCNNVECT* b, const QCNNIMG* out);
QCNN_KERNELS(qcDropOutImgInter_c_Sgl, qcDropOutImgInter_neon_Sgl, const QCNNIMG* in, const QCNNIMG* out,
             float factor);
QCNN_KERNELS(qcDropOutVecInter_c_Sgl, qcDropOutVecInter_neon_Sgl, const QCNNVECT* in, const QCNNVECT* out,
             float factor);
QCNN_KERNELS(qcLrn_c_Sgl, qcLrn_neon_Sgl, const QCNNIMG* in, const QCNNLRNPARAM* param, const QCNNIMG* out);
/// `kind` is enReluType.
QCNN_KERNELS(qcReluImgC_Sgl, qcReluImgNeon_Sgl, const QCNNIMG* in, const QCNNVECT* slope, int32_t kind,
             const QCNNIMG* out);
QCNN_KERNELS(qcReluVecC_Sgl, qcReluVecNeon_Sgl, const QCNNVECT* in, const QCNNVECT* slope, int32_t kind,
             const QCNNVECT* out);
QCNN_KERNELS(qcScaleInter_c_Sgl, qcScaleInter_neon_Sgl, const QCNNIMG* in, int32_t biasTerm,
             const QCNNVECT* bias, const QCNNVECT* scale, const QCNNIMG* out);
QCNN_KERNELS(qcBatchNormScaleInter_c_Sgl, qcBatchNormScaleInter_neon_Sgl, const QCNNIMG* in, int32_t biasTerm,
             const QCNNVECT* bias, const QCNNVECT* scale, const QCNNVECT* offset, const QCNNVECT* mult,
             const QCNNIMG* out);
QCNN_KERNELS(qcSigmoidImg_c_Sgl, qcSigmoidImg_neon_Sgl, const QCNNIMG* in, const QCNNIMG* out);
QCNN_KERNELS(qcSigmoidVec_c_Sgl, qcSigmoidVec_neon_Sgl, const QCNNVECT* in, const QCNNVECT* out);
QCNN_KERNELS(qcSoftMaxInterImg_c_Sgl, qcSoftMaxInterImg_neon_Sgl, const QCNNIMG* in, const QCNNIMG* out,
             uint32_t dim, uint32_t axis);

// ---- convolutions and products ----

QCNN_KERNELS(tov_conv_and_add_c_Sgl, tov_conv_and_add_neon_Sgl, const QCNNIMG* in, const QCNNMAT* kernel,
             const QCNNVECT* bias, const QCNNCONVPARAM* param, const QCNNPAD* pad, const QCNNIMG* out);
/// The kernel covers the whole input; `pad` isn't read.
QCNN_KERNELS(qcFullConv_c_Sgl, qcFullConv_neon_Sgl, const QCNNIMG* in, const QCNNMAT* kernel,
             const QCNNVECT* bias, const QCNNCONVPARAM* param, const QCNNPAD* pad, const QCNNIMG* out);
QCNN_KERNELS(qcDeconv_c_Sgl, tovDeConvInter_neon, const QCNNIMG* in, const QCNNMAT* kernel,
             const QCNNVECT* bias, const QCNNPAD* pad, const QCNNDECONVPARAM* param, const QCNNIMG* out);
QCNN_KERNELS(qcFcInter_c_Sgl, qcFcInter_neon_Sgl, const QCNNIMG* in, const QCNNMAT* weights,
             const QCNNVECT* bias, int32_t biasTerm, const QCNNIMG* out);
QCNN_KERNELS(qcEltWiseInter_c_Sgl, qcEltWiseInter_neon_Sgl, const QCNNTENS* in, const QCNNVECT* coefficients,
             uint32_t operation, const QCNNTENS* out);

// ---- pooling ----

QCNN_KERNELS(qcPooling_c_Sgl, qcPooling_neon_Sgl, const QCNNIMG* in, const QCNNPOOLPARAM* param,
             const QCNNIMG* out);
QCNN_KERNELS(qcGolbalPoolingImg_c_Sgl, qcGolbalPoolingImg_neon_Sgl, const QCNNIMG* in,
             const QCNNPOOLPARAM* param, const QCNNIMG* out);
QCNN_KERNELS(qcGolbalPoolingVec_c_Sgl, qcGolbalPoolingVec_neon_Sgl, const QCNNIMG* in,
             const QCNNPOOLPARAM* param, const QCNNVECT* out);
/// `pooled` and the map that it was pooled from. `spare` isn't read.
QCNN_KERNEL(qcUnpooling_c, const QCNNIMG* pooled, const QCNNIMG* source, const QCNNPOOLPARAM* param,
            const void* spare, const QCNNIMG* out);

// ---- sizes and shapes ----

QCNN_KERNEL(qcConcat_inter_Sgl, const QCNNTENS* in, int32_t dims, int32_t axis, const QCNNIMG* out);
/// `spare` isn't read.
QCNN_KERNEL(qcSlice_inter_Sgl, const QCNNIMG* in, int32_t dims, int32_t axis, const void* spare,
            const QCNNTENS* out);
QCNN_KERNEL(qcPermute_c_Sgl, const QCNNIMG* in, int32_t order, const QCNNIMG* out);
QCNN_KERNEL(qcFlatten_c_Sgl, const QCNNIMG* in, int32_t axis, int32_t endAxis, const QCNNIMG* out);
QCNN_KERNEL(qcReshape_c_Sgl, const QCNNIMG* in, const QCNNIMG* out);
QCNN_KERNEL(qcShuffle_Channel_c_Sgl, const QCNNIMG* in, int32_t groups, const QCNNIMG* out);
QCNN_KERNEL(qcUpSampling_c_Sgl, const QCNNIMG* in, int32_t factorX, int32_t factorY, const QCNNVECT* weights,
            const QCNNIMG* out);
QCNN_KERNELS(qcUpSampling2x2_neon_Sgl, qcUpSampling4x4_neon_Sgl, const QCNNIMG* in, int32_t factorX,
             int32_t factorY, const QCNNVECT* weights, const QCNNIMG* out);
QCNN_KERNELS(qcUpSampling8x8_neon_Sgl, qcUpSampling16x16_neon_Sgl, const QCNNIMG* in, int32_t factorX,
             int32_t factorY, const QCNNVECT* weights, const QCNNIMG* out);
QCNN_KERNELS(qcResizeBilinear_c, qcResizeBilinear_neon, const QCNNIMG* in, uint32_t mode, const QCNNIMG* out);
QCNN_KERNELS(qcNormalize_c, qcNormalize_neon, const QCNNIMG* in, const QCNNNORMALIZEPARAM* param,
             const QCNNIMG* out);

// ---- detection ----

QCNN_KERNEL(qcPriorBox_c_Sgl, const QCNNIMG* features, const QCNNIMG* image, const QCNNPRIORBOXPARAM* param,
            const QCNNVECT* minSizes, const QCNNVECT* maxSizes, const QCNNVECT* aspectRatios,
            const QCNNIMG* out);
QCNN_KERNEL(qcDetectionOutput_c_Sgl, const QCNNMAT* confidences, const QCNNMAT* places, const QCNNMAT* priors,
            const QCNNDETECTIONOUTPUTPARAM* param, const QCNNMAT* out);
/// The number of boxes found goes into the layer's own record, `out`.
QCNN_KERNEL(qcProposal_c, const QCNNIMG* scores, const QCNNIMG* deltas, const QCNNIMG* about,
            const QCNNPROPOSALPARAM* param, QCNNIMG* out);
QCNN_KERNEL(qcRoiPooling_c_Sgl, const QCNNIMG* in, const QCNNIMG* regions, QCNNROIPOOLHEAD param,
            const QCNNIMG* out);

// ---- the input image ----

/// Interleaved bytes to the planes of `out`, which has their size. `layout` is QCNN_PIXEL_, or (wanted << 16)
/// | given; unknown ones write nothing.
QCNN_KERNELS(qcImgPixFmtConverse_Sgl, qcImgPixFmtConverse_neon, const uint8_t* pixels, int32_t width,
             int32_t height, int32_t layout, const QCNNIMG* out);
/// Bilinear, `channels` interleaved bytes a pixel.
QCNN_KERNELS(qcResizeU8_c_Sgl, qcResizeU8_neon_Sgl, const uint8_t* src, int32_t channels, int32_t srcWidth,
             int32_t srcHeight, uint8_t* dst, int32_t dstWidth, int32_t dstHeight);

TOV_C_END
