// Operators that deal channels out in another order.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

TOV_C_BEGIN

/// The channels of two inputs in turn.
TOV_API tov::nn::NetStatus mf_TovN_ShuffleChannelConcat_Quant_OpEnv_Neon_FL(tov::nn::TovN_Net_Stru* net,
                                                                            uint32_t openv, uint32_t op);

TOV_C_END
