// Dense layers: each output is the dot product of an image's elements with a row of weights. The arithmetic
// of floats is in inner_product.h.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

/// One image. Inputs are dense, outputs have gaps between rows.
struct TovN_InnerProductQuantParam_Stru {
    const uint8_t* in;
    uint8_t* out;
    const uint8_t* weights;
    uint8_t inZero, outZero, weightZero;
    int32_t inChannels, inHeight, inWidth, inRow;
    int32_t outChannels, outHeight, outWidth, outRow;
    int32_t hasBias;
    const int32_t* bias;
    int32_t multiplier, shift;
};

TOV_C_BEGIN

TOV_API tov::nn::NetStatus mf_TovN_InnerProduct_Neon_Quant(const TovN_InnerProductQuantParam_Stru* p);
/// Four outputs from four rows of weights: the sum of (in - inZero)(weight - weightZero), plus the bias,
/// times `scale`, plus `offset`, which is the output's zero point and a half.
TOV_API void mf_TovN_InnerProduct_Quant4Rows_Neon(uint8_t* out, const uint8_t* in, const uint8_t* weights,
                                                  const int32_t* bias, int32_t length, int32_t inZero,
                                                  int32_t weightZero, float scale, float offset);

/// The operator on floats and on bytes.
TOV_API tov::nn::NetStatus mf_TovN_InnerProduct_Float_OpEnv_Neon(tov::nn::TovN_Net_Stru* net, uint32_t openv,
                                                                 uint32_t op);
TOV_API tov::nn::NetStatus mf_TovN_InnerProduct_Quant_OpEnv_Neon(tov::nn::TovN_Net_Stru* net, uint32_t openv,
                                                                 uint32_t op);

TOV_C_END
