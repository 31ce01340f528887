// Transposed convolution: every input pixel spreads its kernel over the output. Kernels compute the full
// result of one group of channels; pads are cut off afterwards.
//
// Weights are ordered by output channel, input channel, row and column.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

/// Rows have no gaps.
struct TovN_DeConvParam_Stru {
    const float* in;
    int32_t inChannels, inHeight, inWidth, inPlane;
    float* out;
    int32_t outChannels, outHeight, outWidth, outPlane;
    const float* weights;
    const float* bias;
    int32_t hasBias;
    float* scratch;  ///< not needed: no kernel copies its input
};

struct TovN_DeConvQuantParam_Stru {
    const uint8_t* in;
    int32_t inChannels, inHeight, inWidth, inRow, inPlane;
    uint8_t* out;
    int32_t outChannels, outHeight, outWidth, outRow, outPlane;
    int32_t hasBias;
    const uint8_t* weights;
    const int32_t* bias;
    uint8_t weightZero, inZero, outZero;
    int32_t multiplier;
    uint32_t shift;
    int32_t* sums;  ///< not needed, as the next one
    uint8_t* bordered;
};

TOV_C_BEGIN

TOV_API tov::nn::NetStatus mf_TovN_DeConv2x2s2_Neon_FL(const TovN_DeConvParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_DeConv3x3s1_Neon_FL_64(const TovN_DeConvParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_DeConv3x3s2_Neon_FL(const TovN_DeConvParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_DeConv4x4s1_Neon_FL(const TovN_DeConvParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_DeConv4x4s2_Neon_FL(const TovN_DeConvParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_DeConv4x4s4_Neon_FL(const TovN_DeConvParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_DeConv8x8s8_Neon_FL(const TovN_DeConvParam_Stru* p);

TOV_API tov::nn::NetStatus mf_TovN_DeConv2x2s2_Neon_Quant(const TovN_DeConvQuantParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_DeConv3x3s1_Neon_Quant(const TovN_DeConvQuantParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_DeConv3x3s2_Neon_Quant(const TovN_DeConvQuantParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_DeConv4x4s1_Neon_Quant(const TovN_DeConvQuantParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_DeConv4x4s2_Neon_Quant(const TovN_DeConvQuantParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_DeConv4x4s4_Neon_Quant(const TovN_DeConvQuantParam_Stru* p);

/// Any kernel, stride, dilation and number of groups, pads included. The scratch memory holds the full result
/// where there are pads.
TOV_API tov::nn::NetStatus mf_TovN_DeConv_C_FL(const float* in, int32_t inChannels, int32_t inHeight,
                                               int32_t inWidth, int32_t inPlane, float* out,
                                               int32_t outChannels, int32_t outHeight, int32_t outWidth,
                                               int32_t outPlane, int32_t kernelH, int32_t kernelW,
                                               int32_t dilationH, int32_t dilationW, int32_t strideH,
                                               int32_t strideW, int32_t groups, int32_t hasBias,
                                               const float* weights, const float* bias, int32_t top,
                                               int32_t left, int32_t bottom, int32_t right, float* scratch);
TOV_API tov::nn::NetStatus mf_TovN_DeConv_C_Qua(
    const uint8_t* in, int32_t inChannels, int32_t inHeight, int32_t inWidth, int32_t inRow, int32_t inPlane,
    uint8_t* out, int32_t outChannels, int32_t outHeight, int32_t outWidth, int32_t outRow, int32_t outPlane,
    int32_t kernelH, int32_t kernelW, int32_t dilationH, int32_t dilationW, int32_t strideH, int32_t strideW,
    int32_t groups, int32_t hasBias, const uint8_t* weights, const int32_t* bias, int32_t top, int32_t left,
    int32_t bottom, int32_t right, uint8_t inZero, uint8_t outZero, uint8_t weightZero, uint32_t shift,
    int32_t multiplier);

/// The operator on floats and on bytes.
TOV_API tov::nn::NetStatus mf_TovN_DeConv_FLOAT_OpEnv_KnlSlide(tov::nn::TovN_Net_Stru* net, uint32_t op);
TOV_API tov::nn::NetStatus mf_TovN_DeConv_Quant_OpEnv_KnlSlide(tov::nn::TovN_Net_Stru* net, uint32_t op);

/// Weights from the order input channel, output channel to the one above.
TOV_API tov::nn::NetStatus mf_TovN_DeconvWeight_caffe2qcnn(const float* from, float* to, int32_t groups,
                                                           int32_t outChannels, int32_t inChannels,
                                                           int32_t kernelH, int32_t kernelW);
TOV_API void mf_TovN_DeconvWeight_caffe2qcnn_Quant(const uint8_t* from, uint8_t* to, int32_t groups,
                                                   int32_t outChannels, int32_t inChannels, int32_t kernelH,
                                                   int32_t kernelW);

TOV_C_END
