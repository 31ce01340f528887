// Multiplication of each channel by its own factor, with an offset. The kernels treat one image.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

struct TovN_ScaleParam_Stru {
    const float* in;
    int32_t channels, plane;
    float* out;
    const float *offsets, *factors;
};

/// The offsets are complete: they hold the output's zero point, and what the input's makes.
struct TovN_ScaleQuantParam_Stru {
    const uint8_t* in;
    int32_t channels, height, inRow, inPlane;
    uint8_t* out;
    int32_t outRow, outPlane;
    const uint8_t* factors;
    int32_t multiplier, shift, factorZero;
    const int32_t* offsets;
};

TOV_C_BEGIN

/// in factor + offset with one rounding, gaps included.
TOV_API void mf_TovN_ScaleOutplace_neon_FL(const TovN_ScaleParam_Stru* p);
TOV_API void mf_TovN_Scale_Neon_Qua(const TovN_ScaleQuantParam_Stru* p);

/// The operator on floats.
TOV_API tov::nn::NetStatus mf_TovN_Scale_Float_OpEnv_Neon_KnlSlide(tov::nn::TovN_Net_Stru* net,
                                                                   uint32_t openv, uint32_t op);

TOV_C_END
