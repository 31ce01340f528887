// Float convolutions for any window, where no kernel serves.
#pragma once

#include <cstdint>

#include "tovalin/export.h"

TOV_C_BEGIN

/// One group. Planes are as many floats apart as said, rows lie close together. `borderType`: 0 the value, 1
/// the nearest pixel. 1 without memory, 2 for what doesn't fit together; then nothing is written.
TOV_API uint32_t mf_TovN_Conv_C_FL(const float* in, int32_t inChannels, int32_t inHeight, int32_t inWidth,
                                   int32_t inPlane, float* out, int32_t outChannels, int32_t outHeight,
                                   int32_t outWidth, int32_t outPlane, const float* weights,
                                   const float* bias, int32_t biasFlag, int32_t kernelHeight,
                                   int32_t kernelWidth, int32_t strideY, int32_t strideX, int32_t dilationY,
                                   int32_t dilationX, int32_t padTop, int32_t padLeft, int32_t padBottom,
                                   int32_t padRight, int32_t borderType, float borderValue);

/// out[c] = bias[c] + the sum of plane c times its weights, which are as many. 2 for a kernel of another
/// size.
TOV_API uint32_t mf_TovN_FullConv_C_FL(const float* in, int32_t channels, int32_t height, int32_t width,
                                       int32_t inPlane, float* out, int32_t outChannels, int32_t outHeight,
                                       int32_t outWidth, int32_t outPlane, int32_t kernelHeight,
                                       int32_t kernelWidth, const float* weights, const float* bias);

TOV_C_END
