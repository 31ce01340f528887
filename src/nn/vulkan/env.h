// What a net asks of the device itself. nn/env.cpp has the rest of the device's class.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

namespace tov::nn {
struct TovN_Env_Stru;
}

TOV_C_BEGIN

/// Lets go of the context that the memory pool took.
TOV_API void TovN_Vulkan_ReleaseEnv(tov::nn::TovN_Env_Stru* env);
/// Nothing: operators upload their constants when they are bound.
TOV_API tov::nn::NetStatus TovN_Vulkan_CreateConstBlob(tov::nn::TovN_Env_Stru* env,
                                                       tov::nn::TovN_Net_Stru* net, uint32_t blob);
TOV_API void TovN_Vulkan_ReleaseConstBlob(tov::nn::TovN_Env_Stru* env, tov::nn::TovN_Net_Stru* net,
                                          uint32_t blob);
/// With a full heap `pool` is left alone.
TOV_API tov::nn::NetStatus TovN_Vulkan_CreatePool(tov::nn::TovN_Env_Stru* env, tov::nn::TovN_Net_Stru* net,
                                                  uint32_t* pool);

TOV_C_END
