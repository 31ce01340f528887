// The functions that run operators, by the names that class records and messages know.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

TOV_C_BEGIN

#define SLOTS(functions, record)                                                                 \
    TOV_API tov::nn::NetStatus mf_TovN_##functions##_OpEnv_Neon_run(tov::nn::TovN_Net_Stru* net, \
                                                                    uint32_t openv, uint32_t op);
SLOTS(Input, Input)
SLOTS(Output, Output)
#include "nn/vector/slots.def"
#undef SLOTS

TOV_C_END
