// The 8-bit rectifiers. Those of floats are in relu.h.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

TOV_C_BEGIN

TOV_API tov::nn::NetStatus mf_TovN_ReLUCommon_Neon_Qua(tov::nn::TovN_Net_Stru* net,
                                                       const tov::nn::TovN_Blob_Stru* in,
                                                       const tov::nn::TovN_Blob_Stru* out);

/// `slopes` holds a multiplier for the negative values of each channel.
TOV_API tov::nn::NetStatus mf_TovN_PReLU_Quant_OpEnv_Neon_Quant(tov::nn::TovN_Net_Stru* net,
                                                                const tov::nn::TovN_Op_Stru* op,
                                                                const tov::nn::TovN_Blob_Stru* in,
                                                                const tov::nn::TovN_Blob_Stru* out,
                                                                const tov::nn::TovN_Blob_Stru* slopes);

TOV_C_END
