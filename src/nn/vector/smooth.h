// Operators that replace each element by a smooth function of it. These are the parts for one type each, with
// the arguments of the functions that run operators.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

TOV_C_BEGIN

TOV_API tov::nn::NetStatus mf_TovN_TanH_Quant_OpEnv_Neon_FL(tov::nn::TovN_Net_Stru* net, uint32_t openv,
                                                            uint32_t op);
TOV_API tov::nn::NetStatus mf_TovN_HardSwish_Quant_OpEnv_Neon_FL(tov::nn::TovN_Net_Stru* net, uint32_t openv,
                                                                 uint32_t op);
TOV_API tov::nn::NetStatus mf_TovN_HardSwish_Quant_OpEnv_Neon_U8(tov::nn::TovN_Net_Stru* net, uint32_t openv,
                                                                 uint32_t op);

TOV_C_END
