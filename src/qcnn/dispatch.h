// One function for each kind of layer and each form of its kernel: takes the layer's record apart for the
// kernel. The tables of them are in layers.h.
#pragma once

#include <cstdint>

#include "tovalin/export.h"

TOV_C_BEGIN

#define QCNN_DISPATCHERS(name)                   \
    TOV_API uint32_t name##_c_Sgl(void* record); \
    TOV_API uint32_t name##_neon_Sgl(void* record)

QCNN_DISPATCHERS(qcBNLayerInter);
QCNN_DISPATCHERS(qcConvLayerInter);
QCNN_DISPATCHERS(qcDropOutLayerInter);
QCNN_DISPATCHERS(qcEltwiseLayerInter);
QCNN_DISPATCHERS(qcInnerProductLayerInter);
QCNN_DISPATCHERS(qcLrnLayerInter);
QCNN_DISPATCHERS(qcPoolLayerInter);
QCNN_DISPATCHERS(qcReluLayerInter);
QCNN_DISPATCHERS(qcSoftMaxLayerInter);
QCNN_DISPATCHERS(qcDeconvLayerInter);
QCNN_DISPATCHERS(qcInpImgLayerInter);
QCNN_DISPATCHERS(qcConcatLayerInter);
QCNN_DISPATCHERS(qcScaleLayerInter);
QCNN_DISPATCHERS(qcRoiPoolingLayerInter);
QCNN_DISPATCHERS(qcSigmoidLayerInter);
QCNN_DISPATCHERS(qcUpSampleLayerInter);
QCNN_DISPATCHERS(qcSliceLayerInter);
QCNN_DISPATCHERS(qcNormalizeLayerInter);
QCNN_DISPATCHERS(qcFlattenLayerInter);
QCNN_DISPATCHERS(qcPriorBoxLayerInter);
QCNN_DISPATCHERS(qcChnlShuffleLayerInter);
QCNN_DISPATCHERS(qcUnpoolingLayerInter);
QCNN_DISPATCHERS(qcPermuteLayerInter);
QCNN_DISPATCHERS(qcResizeBilinearLayerInter);
QCNN_DISPATCHERS(qcProposalLayerInter);
QCNN_DISPATCHERS(qcBNScaleLayerInter);

#undef QCNN_DISPATCHERS

TOV_API uint32_t qcDetectionOutputLayerInter_c_Sgl(void* record);
TOV_API uint32_t qcReshapeLayerInter_c_Sgl(void* record);

TOV_C_END
