// Products of all values of an image with one row of weights for each output.
#pragma once

#include <cstdint>

#include "tovalin/export.h"

TOV_C_BEGIN

/// out[j] = bias[j] + the sum of the inputs times row j of `weights`. Values and outputs are counted through
/// the channels, of which each has `size` of them at the begin of its plane; planes are `pitch` floats apart.
/// The bias may be null. 2, with a message, if memory is missing.
TOV_API uint32_t mf_TovN_InnerProduct_Neon_FL(const float* in, int32_t inChannels, int32_t inSize,
                                              int32_t inPitch, const float* weights, const float* bias,
                                              float* out, int32_t outChannels, int32_t outSize,
                                              int32_t outPitch);

TOV_C_END
