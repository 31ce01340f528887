// The functions of operators, by the names that class records and messages know. slots.def lists them.
#pragma once

#include "nn/graph/classes.h"
#include "tovalin/export.h"

// Each SLOTS entry of slots.def becomes a class record and three prototypes here. slots.cpp reads
// the same list again to give the cntor, reshape and bind functions their bodies, so one entry
// declares and defines them together; its record and run function are defined elsewhere.
TOV_C_BEGIN

#define BIND(bind) \
    TOV_API tov::nn::NetStatus bind(tov::nn::TovN_Net_Stru* net, uint32_t openv, uint32_t op, uint32_t pool);
#define SLOTS(record, run, cntor, reshape)                                                    \
    extern TOV_API const tov::nn::TovN_OpEnv_Stru_VTable record;                              \
    TOV_API tov::nn::NetStatus run(tov::nn::TovN_Net_Stru* net, uint32_t openv, uint32_t op); \
    TOV_API void cntor(tov::nn::TovN_Net_Stru* net, void* object);                            \
    TOV_API tov::nn::NetStatus reshape(tov::nn::TovN_Net_Stru* net, uint32_t openv, uint32_t op);
#include "nn/vector/slots.def"
#undef SLOTS
#undef BIND

extern TOV_API const tov::nn::BoundaryClass g_TovN_Input_OpEnv_Neon_Stru_VTable,
    g_TovN_Output_OpEnv_Neon_Stru_VTable;
// Input and output are declared by hand because their records are BoundaryClass, not the type that
// SLOTS declares.
TOV_API tov::nn::NetStatus mf_TovN_Input_OpEnv_Neon_run(tov::nn::TovN_Net_Stru* net, uint32_t openv,
                                                        uint32_t op);
TOV_API tov::nn::NetStatus mf_TovN_Output_OpEnv_Neon_run(tov::nn::TovN_Net_Stru* net, uint32_t openv,
                                                         uint32_t op);

TOV_C_END
