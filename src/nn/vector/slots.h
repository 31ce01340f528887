// The functions that run operators, by the names that class records and messages know.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

TOV_C_BEGIN

TOV_API tov::nn::NetStatus mf_TovN_Input_OpEnv_Neon_run(tov::nn::TovN_Net_Stru* net, uint32_t openv,
                                                        uint32_t op);
TOV_API tov::nn::NetStatus mf_TovN_Output_OpEnv_Neon_run(tov::nn::TovN_Net_Stru* net, uint32_t openv,
                                                         uint32_t op);
#define BIND(bind)
#define SLOTS(record, run, cntor, reshape) \
    TOV_API tov::nn::NetStatus run(tov::nn::TovN_Net_Stru* net, uint32_t openv, uint32_t op);
#include "nn/vector/slots.def"
#undef SLOTS
#undef BIND

TOV_C_END
