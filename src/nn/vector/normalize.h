// Operators that bring values to a common scale.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

/// Length normalisation of one image.
struct TovN_NormalizeNNParam_Stru {
    float* in;
    int32_t inChannels, inHeight, inWidth, inPlane;
    float* out;
    int32_t outChannels, outHeight, outWidth, outPlane;
    float epsilon;
    const float* scale;  ///< one number
};

TOV_C_BEGIN

/// The vector of a pixel's channels times scale / sqrt(epsilon + its squared length). Gaps become 0, in the
/// input as well.
TOV_API tov::nn::NetStatus mf_TovN_NormalizeNN_Neon_FL(const TovN_NormalizeNNParam_Stru* p);

/// Operators on floats. The last one works with a number for the maximum and one for the sum of each pixel.
TOV_API tov::nn::NetStatus mf_TovN_InstanceNorm_FLOAT_Neon_OpEnv_KnlSlide(tov::nn::TovN_Net_Stru* net,
                                                                          uint32_t openv, uint32_t op);
TOV_API tov::nn::NetStatus mf_TovN_NormalizeNN_OpEnv_Neon_FL(tov::nn::TovN_Net_Stru* net, uint32_t openv,
                                                             uint32_t op);
TOV_API tov::nn::NetStatus mf_TovN_Mean_Normal_FLOAT_Neon_OpEnv_KnlSlide(tov::nn::TovN_Net_Stru* net,
                                                                         uint32_t openv, uint32_t op);
TOV_API tov::nn::NetStatus mf_TovN_MaxSelectNormCommon_Neon_FL(tov::nn::TovN_Net_Stru* net,
                                                               const tov::nn::TovN_Op_Stru* op, float* maxima,
                                                               float* sums);

TOV_C_END
