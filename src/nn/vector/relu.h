// Rectifiers: on their own, and as the activation that operators apply to their output.
#pragma once

#include "nn/graph/activation.h"
#include "nn/vector/op.h"
#include "tovalin/export.h"

TOV_C_BEGIN

/// `type`: 0 max(x, 0), 1 and 2 x slope where x isn't positive, 3 min(max(x, 0), 6), others write nothing.
/// What isn't a number stays so. There is one slope for all channels or one for each; types that need none
/// want the pointer all the same. Planes are `pitch` floats apart, and all of them are computed. Works in
/// place.
TOV_API uint32_t mf_TovN_Relu_Neon_FL(const float* in, int32_t inChannels, int32_t inHeight, int32_t inWidth,
                                      int32_t pitch, float* out, int32_t outChannels, int32_t outHeight,
                                      int32_t outWidth, int32_t type, const float* slopes,
                                      int32_t slopeCount);

TOV_C_END

namespace tov::nn::vector {

/// How an operator reports trouble with its activation.
struct ActivationLog {
    const char* routine;
    const char* mark;       ///< what messages begin with
    const char* operation;  ///< and whom they name
    int commonLine, slopesLine, unknownLine;
};

/// Applies `activation` to all of `out`; slopes are the operator's last constant.
NetStatus activate(TovN_Net_Stru* net, const TovN_Op_Stru& op, uint32_t activation, const Tensor<float>& out,
                   const ActivationLog& log);

}  // namespace tov::nn::vector
