// The front ends of the nets that run in this process.
#pragma once

#include "nn/graph/net_methods.h"

namespace tov::nn {

/// For devices whose nets can be interrupted and have numbers to set.
extern const NetMethods kGenericMethods;

}  // namespace tov::nn

TOV_C_BEGIN

/// For vector nets.
extern TOV_API const tov::nn::NetMethods g_TovN_Net_Neon_Methods;

TOV_C_END
