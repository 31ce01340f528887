// Convolution of whole tensors.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

TOV_C_BEGIN

/// On floats and on bytes.
TOV_API tov::nn::NetStatus mf_TovN_Conv_FLOAT_OpEnv_KnlSlide(tov::nn::TovN_Net_Stru* net, uint32_t op);
TOV_API tov::nn::NetStatus mf_TovN_Conv_Quant_OpEnv_KnlSlide(tov::nn::TovN_Net_Stru* net, uint32_t op);

TOV_C_END

namespace tov::nn::vector {

/// The operator: of type Run.
NetStatus runConv(TovN_Net_Stru* net, uint32_t openv, uint32_t op);

}  // namespace tov::nn::vector
