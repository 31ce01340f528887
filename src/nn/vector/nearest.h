// Resizing that repeats or drops elements.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

/// One image, to be enlarged by whole factors. There is one multiplier, or one for each channel.
struct TovN_UpSampleParam_Stru {
    const float* in;
    int32_t inChannels, inHeight, inWidth, inPlane;
    int32_t factorX, factorY;
    int32_t multiplierCount;
    const float* multipliers;
    float* out;
    int32_t outChannels, outHeight, outWidth, outPlane;
};

TOV_C_BEGIN

/// For factors of 2. Sizes that don't fit are refused with 100, here only.
TOV_API tov::nn::NetStatus mf_TovN_UpSample2x2_Neon_FL(const TovN_UpSampleParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_UpSample_C_FL(const float* in, int32_t inChannels, int32_t inHeight,
                                                 int32_t inWidth, int32_t inPlane, int32_t factorX,
                                                 int32_t factorY, int32_t multiplierCount,
                                                 const float* multipliers, float* out, int32_t outChannels,
                                                 int32_t outHeight, int32_t outWidth, int32_t outPlane);

/// Passes the layout of planes on from an operator's input to its output; other layouts are unsupported.
TOV_API tov::nn::NetStatus mf_TovN_ResizeNearestNeighbor_Quant_Layout_Neon(tov::nn::TovN_Net_Stru* net,
                                                                           uint32_t openv, uint32_t op);

TOV_C_END
