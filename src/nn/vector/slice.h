// One tensor cut into several along an axis.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

TOV_C_BEGIN

/// All images of the operator's input, whose first one lies at `in`. `axis`: 0 channels, 1 rows, 2 columns.
/// How much each output takes is its own size.
TOV_API tov::nn::NetStatus mf_TovN_Slice_C_FL(const float* in, int32_t channels, int32_t height,
                                              int32_t width, int32_t plane, int32_t outputs, int32_t axis,
                                              tov::nn::TovN_Net_Stru* net, const tov::nn::TovN_Op_Stru* op);

TOV_C_END
