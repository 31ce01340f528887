// Where the windows of the pooling operators lie.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

TOV_C_BEGIN

/// The pads that place a Pooling operator's windows (left to bottom), and those that count towards the size
/// of a window (left0 to bottom0). Shapes must have been inferred: where the output's size was rounded up,
/// the pads on the right and at the bottom are what the last window needs, and may be negative.
TOV_API void TovN_GetPoolingPads(tov::nn::TovN_Net_Stru* net, uint32_t op, int32_t* left, int32_t* right,
                                 int32_t* top, int32_t* bottom, int32_t* left0, int32_t* right0,
                                 int32_t* top0, int32_t* bottom0);

/// The same for Pooling3D.
TOV_API void TovN_GetPooling3DPads(tov::nn::TovN_Net_Stru* net, uint32_t op, int32_t* front, int32_t* back,
                                   int32_t* left, int32_t* right, int32_t* top, int32_t* bottom,
                                   int32_t* front0, int32_t* back0, int32_t* left0, int32_t* right0,
                                   int32_t* top0, int32_t* bottom0);

TOV_C_END
