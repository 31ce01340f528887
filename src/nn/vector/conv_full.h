// Convolutions whose window covers the whole image.
#pragma once

#include "nn/vector/conv_kernels.h"

TOV_C_BEGIN

/// Float maps that don't mix. The result is the first value of each plane, the bias the others. 2, with a
/// message, for a window of another size.
TOV_API uint32_t mf_TovN_Conv_Full_Neon_FL(const tov::nn::vector::FloatConv* conv, int32_t kernelHeight,
                                           int32_t kernelWidth);

TOV_C_END

namespace tov::nn::vector {

/// The same for bytes.
void convolveWhole(const ByteConv& conv);

}  // namespace tov::nn::vector
