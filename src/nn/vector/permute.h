// Other orders for the axes of a tensor.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

TOV_C_BEGIN

/// One image. `order` has `given` entries, of which the first must be 0: images stay images. What isn't
/// given, and orders that aren't one, leave axes where they are.
TOV_API tov::nn::NetStatus mf_TovN_Permute_OpEnv_C_FL(const float* in, int32_t channels, int32_t height,
                                                      int32_t width, int32_t plane, float* out,
                                                      int32_t outHeight, int32_t outPlane, uint32_t given,
                                                      const uint32_t* order);
TOV_API tov::nn::NetStatus mf_TovN_Permute_OpEnv_C_Qua(const uint8_t* in, int32_t channels, int32_t height,
                                                       int32_t width, int32_t row, int32_t plane,
                                                       uint8_t* out, int32_t outHeight, int32_t outRow,
                                                       int32_t outPlane, uint32_t given,
                                                       const uint32_t* order);

TOV_C_END
