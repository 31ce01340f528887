// out = a x, or a x + y, with one a for each channel.
#pragma once

#include "nn/vector/op.h"
#include "tovalin/export.h"

TOV_C_BEGIN

/// On floats and on bytes.
TOV_API tov::nn::NetStatus mf_TovN_Axpy_Quant_OpEnv_Neon_FL(tov::nn::TovN_Net_Stru* net, uint32_t openv,
                                                            uint32_t op);
TOV_API tov::nn::NetStatus mf_TovN_Axpy_Quant_OpEnv_Neon_U8(tov::nn::TovN_Net_Stru* net, uint32_t openv,
                                                            uint32_t op);

TOV_C_END

namespace tov::nn::vector {

/// The operator: of type Run.
NetStatus runAxpy(TovN_Net_Stru* net, uint32_t openv, uint32_t op);

}  // namespace tov::nn::vector
