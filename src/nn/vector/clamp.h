// Limits for each channel.
#pragma once

#include "nn/vector/op.h"
#include "tovalin/export.h"

TOV_C_BEGIN

/// On floats. Where the limits leave nothing, the lower one wins.
TOV_API tov::nn::NetStatus mf_TovN_Clamp_OpEnv_Neon_FL(tov::nn::TovN_Net_Stru* net, uint32_t openv,
                                                       uint32_t op);

TOV_C_END

namespace tov::nn::vector {

/// The operator: of type Run.
NetStatus runClamp(TovN_Net_Stru* net, uint32_t openv, uint32_t op);

}  // namespace tov::nn::vector
