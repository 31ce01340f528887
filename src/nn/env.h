// The devices whose operators this library runs. The two that work on the calling thread read constants in
// place and plan memory in the same pool.
#pragma once

#include "nn/registry.h"

namespace tov::nn {

struct BackEnd {
    uint32_t device, pool;  ///< the pool's class
    /// The class for an operator, by its type and the types of its tensors. It may set how the operator's
    /// outputs lie in memory.
    NetStatus (*classFor)(TovN_Net_Stru*, const TovN_Op_Stru& op, uint32_t type, uint32_t* id);
    /// Whether memory is the device's own, apart from the workspace.
    bool remote;
};

/// Null for other devices.
const BackEnd* backEndOf(uint32_t device);

/// The type of the operator at `offset`, which must be one.
uint32_t typeOf(TovN_Net_Stru* net, uint32_t offset);

}  // namespace tov::nn

TOV_C_BEGIN

extern TOV_API const tov::nn::EnvClass g_TovN_Env_Host_Stru_VTable, g_TovN_Env_Neon_Stru_VTable,
    g_TovN_Env_Ocl_Stru_VTable, g_TovN_Env_Vulkan_Stru_VTable;

TOV_API tov::nn::TovN_Env_Stru* TovN_Vulkan_GetEnv();
TOV_API tov::nn::NetStatus TovN_Vulkan_GenOpEnv(tov::nn::TovN_Env_Stru* env, tov::nn::TovN_Net_Stru* net,
                                                uint32_t op);

/// A use of the OpenCL context more, and one less.
TOV_API tov::nn::TovN_Env_Stru* TovN_Ocl_CreateEnv(void);
TOV_API void TovN_Ocl_DestroyEnv(tov::nn::TovN_Env_Stru* env);
/// invalid for an operator that has its state, noMemory for one that the device doesn't know.
TOV_API tov::nn::NetStatus TovN_Ocl_GenOpEnv(tov::nn::TovN_Env_Stru* env, tov::nn::TovN_Net_Stru* net,
                                             uint32_t op);

TOV_C_END
