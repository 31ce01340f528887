// One function for each kind of layer and each form of its kernel: takes the layer's record apart for the
// kernel. The tables of them are in layers.h.
#pragma once

#include <cstdint>

#include "tovalin/export.h"

TOV_C_BEGIN

#define QCNN_DISPATCHERS(X)                                                                           \
    X(qcBNLayerInter)                                                                                 \
    X(qcConvLayerInter)                                                                               \
    X(qcDropOutLayerInter)                                                                            \
    X(qcEltwiseLayerInter)                                                                            \
    X(qcInnerProductLayerInter)                                                                       \
    X(qcLrnLayerInter)                                                                                \
    X(qcPoolLayerInter)                                                                               \
    X(qcReluLayerInter)                                                                               \
    X(qcSoftMaxLayerInter)                                                                            \
    X(qcDeconvLayerInter) X(qcInpImgLayerInter) X(qcConcatLayerInter) X(qcScaleLayerInter)            \
        X(qcRoiPoolingLayerInter) X(qcSigmoidLayerInter) X(qcUpSampleLayerInter) X(qcSliceLayerInter) \
            X(qcNormalizeLayerInter) X(qcFlattenLayerInter) X(qcPriorBoxLayerInter)                   \
                X(qcChnlShuffleLayerInter) X(qcUnpoolingLayerInter) X(qcPermuteLayerInter)            \
                    X(qcResizeBilinearLayerInter) X(qcProposalLayerInter) X(qcBNScaleLayerInter)
#define QCNN_DECLARE(name)                       \
    TOV_API uint32_t name##_c_Sgl(void* record); \
    TOV_API uint32_t name##_neon_Sgl(void* record);
QCNN_DISPATCHERS(QCNN_DECLARE)
#undef QCNN_DECLARE

TOV_API uint32_t qcDetectionOutputLayerInter_c_Sgl(void* record);
TOV_API uint32_t qcReshapeLayerInter_c_Sgl(void* record);

TOV_C_END
