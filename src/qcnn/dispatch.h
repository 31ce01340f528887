// One function for each kind of layer and each form of its kernel: takes the layer's record apart for the
// kernel. The tables of them are in layers.h.
#pragma once

#include <cstdint>

#include "tovalin/export.h"

// These declarations share one signature, so forward.cpp can call whichever one sits in a layer's
// `pfLayerFunc` without knowing the kind of layer. A result of 0 lets the run go on; any other
// value ends it and is handed to the caller of the network.
TOV_C_BEGIN

#define QCNN_DISPATCHERS(c, neon)     \
    TOV_API uint32_t c(void* record); \
    TOV_API uint32_t neon(void* record)

QCNN_DISPATCHERS(qcBNLayerInter_c_Sgl, qcBNLayerInter_neon_Sgl);
// A use of the macro declares two functions, first the `_c_` form and then the `_neon_` form. The
// macro leaves out the last semicolon, so each use has to end with its own.
QCNN_DISPATCHERS(qcConvLayerInter_c_Sgl, qcConvLayerInter_neon_Sgl);
QCNN_DISPATCHERS(qcDropOutLayerInter_c_Sgl, qcDropOutLayerInter_neon_Sgl);
QCNN_DISPATCHERS(qcEltwiseLayerInter_c_Sgl, qcEltwiseLayerInter_neon_Sgl);
QCNN_DISPATCHERS(qcInnerProductLayerInter_c_Sgl, qcInnerProductLayerInter_neon_Sgl);
QCNN_DISPATCHERS(qcLrnLayerInter_c_Sgl, qcLrnLayerInter_neon_Sgl);
QCNN_DISPATCHERS(qcPoolLayerInter_c_Sgl, qcPoolLayerInter_neon_Sgl);
QCNN_DISPATCHERS(qcReluLayerInter_c_Sgl, qcReluLayerInter_neon_Sgl);
QCNN_DISPATCHERS(qcSoftMaxLayerInter_c_Sgl, qcSoftMaxLayerInter_neon_Sgl);
QCNN_DISPATCHERS(qcDeconvLayerInter_c_Sgl, qcDeconvLayerInter_neon_Sgl);
QCNN_DISPATCHERS(qcInpImgLayerInter_c_Sgl, qcInpImgLayerInter_neon_Sgl);
QCNN_DISPATCHERS(qcConcatLayerInter_c_Sgl, qcConcatLayerInter_neon_Sgl);
QCNN_DISPATCHERS(qcScaleLayerInter_c_Sgl, qcScaleLayerInter_neon_Sgl);
QCNN_DISPATCHERS(qcRoiPoolingLayerInter_c_Sgl, qcRoiPoolingLayerInter_neon_Sgl);
QCNN_DISPATCHERS(qcSigmoidLayerInter_c_Sgl, qcSigmoidLayerInter_neon_Sgl);
QCNN_DISPATCHERS(qcUpSampleLayerInter_c_Sgl, qcUpSampleLayerInter_neon_Sgl);
QCNN_DISPATCHERS(qcSliceLayerInter_c_Sgl, qcSliceLayerInter_neon_Sgl);
QCNN_DISPATCHERS(qcNormalizeLayerInter_c_Sgl, qcNormalizeLayerInter_neon_Sgl);
QCNN_DISPATCHERS(qcFlattenLayerInter_c_Sgl, qcFlattenLayerInter_neon_Sgl);
QCNN_DISPATCHERS(qcPriorBoxLayerInter_c_Sgl, qcPriorBoxLayerInter_neon_Sgl);
QCNN_DISPATCHERS(qcChnlShuffleLayerInter_c_Sgl, qcChnlShuffleLayerInter_neon_Sgl);
QCNN_DISPATCHERS(qcUnpoolingLayerInter_c_Sgl, qcUnpoolingLayerInter_neon_Sgl);
QCNN_DISPATCHERS(qcPermuteLayerInter_c_Sgl, qcPermuteLayerInter_neon_Sgl);
QCNN_DISPATCHERS(qcResizeBilinearLayerInter_c_Sgl, qcResizeBilinearLayerInter_neon_Sgl);
QCNN_DISPATCHERS(qcProposalLayerInter_c_Sgl, qcProposalLayerInter_neon_Sgl);
QCNN_DISPATCHERS(qcBNScaleLayerInter_c_Sgl, qcBNScaleLayerInter_neon_Sgl);

#undef QCNN_DISPATCHERS

// These two have only a `_c_` form, so they are declared by hand. The parameter is `void*`, which
// means that the compiler can't notice a function paired with the record of another kind of layer.
TOV_API uint32_t qcDetectionOutputLayerInter_c_Sgl(void* record);
TOV_API uint32_t qcReshapeLayerInter_c_Sgl(void* record);

TOV_C_END
