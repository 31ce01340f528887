// Keeps the elements that two tensors have in common.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

TOV_C_BEGIN

/// The operator on floats. With one input, that is compared with itself: only what isn't a number goes.
TOV_API tov::nn::NetStatus mf_TovN_EqualSelect_OpEnv_Neon_FL(tov::nn::TovN_Net_Stru* net, uint32_t openv,
                                                             uint32_t op);

TOV_C_END
