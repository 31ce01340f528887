// The Vulkan back end as the rest of the engine sees it: its classes, and which of them runs an operator.
#pragma once

#include "nn/graph/services.h"
#include "tovalin/export.h"

namespace tov::nn::vulkan {

ClassList classes();

/// The class for an operator of a type. noMemory (1) if the device doesn't have it.
NetStatus classFor(TovN_Net_Stru* net, const TovN_Op_Stru& op, uint32_t type, uint32_t* id);

/// The steps of a class that its record doesn't have. Null for other classes.
const Conversion* conversionOf(uint32_t id);

}  // namespace tov::nn::vulkan

TOV_C_BEGIN

#define STEP(name, step)                                                                         \
    TOV_API tov::nn::NetStatus mf_TovN_##name##_OpEnv_Vulkan_##step(tov::nn::TovN_Net_Stru* net, \
                                                                    uint32_t openv, uint32_t op);
#define OPENV_STEPS(name)                                                                        \
    TOV_API void mf_TovN_##name##_OpEnv_Vulkan_cntor(tov::nn::TovN_Net_Stru* net, void* object); \
    TOV_API tov::nn::NetStatus mf_TovN_##name##_OpEnv_Vulkan_bind(                               \
        tov::nn::TovN_Net_Stru* net, uint32_t openv, uint32_t op, uint32_t pool);                \
    TOV_API tov::nn::NetStatus mf_TovN_##name##_OpEnv_Vulkan_unbind(                             \
        tov::nn::TovN_Net_Stru* net, uint32_t openv, uint32_t op, uint32_t pool);                \
    STEP(name, reshape)                                                                          \
    STEP(name, run)                                                                              \
    STEP(name, prepare)                                                                          \
    STEP(name, plan)
#define OPENV(id, type, name, record)                            \
    extern TOV_API const tov::nn::TovN_OpEnv_Stru_VTable record; \
    OPENV_STEPS(name)
#include "nn/vulkan/classes.def"
#undef OPENV
extern TOV_API const tov::nn::BoundaryClass g_TovN_Input_OpEnv_Vulkan_Stru_VTable,
    g_TovN_Output_OpEnv_Vulkan_Stru_VTable;
OPENV_STEPS(Input)
OPENV_STEPS(Output)
STEP(Input, update)
STEP(Output, update)
#undef OPENV_STEPS
#undef STEP

TOV_C_END
