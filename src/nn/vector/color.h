// Pictures as cameras give them turned into planes of red, green and blue, or of blue, green and red. With
// the arguments of the functions that run operators.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

TOV_C_BEGIN

/// From chroma in pairs to bytes and to floats; these aren't limited to 0..255.
TOV_API tov::nn::NetStatus mf_TovN_NV21ToRGB_Quant_OpEnv_U8_Neon(tov::nn::TovN_Net_Stru* net, uint32_t openv,
                                                                 uint32_t op);
TOV_API tov::nn::NetStatus mf_TovN_NV21ToRGB_OpEnv_FL_Neon(tov::nn::TovN_Net_Stru* net, uint32_t openv,
                                                           uint32_t op);
/// From chroma in planes, V first, to bytes. There is no version for floats: always `unsupported`.
TOV_API tov::nn::NetStatus mf_TovN_YV12ToRGB_OpEnv_U8_Neon(tov::nn::TovN_Net_Stru* net, uint32_t openv,
                                                           uint32_t op);
TOV_API tov::nn::NetStatus mf_TovN_YV12ToRGB_OpEnv_FL_Neon(tov::nn::TovN_Net_Stru* net, uint32_t openv,
                                                           uint32_t op);

TOV_C_END
