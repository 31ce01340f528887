// What a net on the OpenCL device asks of the device itself: the context, and objects for constants. The
// others of the device's functions are those of all back ends.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

namespace tov::nn {
struct TovN_Env_Stru;
}

TOV_C_BEGIN

TOV_API tov::nn::NetStatus TovN_Ocl_CreateConstBlob(tov::nn::TovN_Env_Stru* env, tov::nn::TovN_Net_Stru* net,
                                                    uint32_t blob);
TOV_API void TovN_Ocl_ReleaseConstBlob(tov::nn::TovN_Env_Stru* env, tov::nn::TovN_Net_Stru* net,
                                       uint32_t blob);
TOV_API tov::nn::NetStatus TovN_Ocl_CreatePool(tov::nn::TovN_Env_Stru* env, tov::nn::TovN_Net_Stru* net,
                                               uint32_t* pool);

TOV_C_END
