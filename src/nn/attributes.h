// What a caller says about its buffers, and reads about a net's inputs and outputs. It is kept in the Input
// and Output operators; a real change marks the net, which then works out all sizes again at the next run.
//
// Functions take the offset of such an operator, and do nothing for 0.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

TOV_C_BEGIN

/// The operator at the net's input or output i, 0 if there is none.
TOV_API uint32_t TovN_GetInputOp(tov::nn::TovN_Net_Stru* net, uint32_t i);
TOV_API uint32_t TovN_GetOutputOp(tov::nn::TovN_Net_Stru* net, uint32_t i);

TOV_API void TovN_SetInputOpData(tov::nn::TovN_Net_Stru* net, uint32_t op, uint64_t address);
TOV_API void TovN_SetInputOpShape(tov::nn::TovN_Net_Stru* net, uint32_t op, const int32_t* dims);
TOV_API void TovN_SetInputOpParam4(tov::nn::TovN_Net_Stru* net, uint32_t op, const int32_t* align);
TOV_API void TovN_SetInputOpDataType(tov::nn::TovN_Net_Stru* net, uint32_t op, uint32_t type);
TOV_API void TovN_SetInputOpLayout(tov::nn::TovN_Net_Stru* net, uint32_t op, uint32_t layout);
TOV_API void TovN_SetOutputOpData(tov::nn::TovN_Net_Stru* net, uint32_t op, uint64_t address);
TOV_API void TovN_SetOutputOpShape(tov::nn::TovN_Net_Stru* net, uint32_t op, const int32_t* dims);
TOV_API void TovN_SetOutputOpParam4(tov::nn::TovN_Net_Stru* net, uint32_t op, const int32_t* align);
TOV_API void TovN_SetOutputOpDataType(tov::nn::TovN_Net_Stru* net, uint32_t op, uint32_t type);
TOV_API void TovN_SetOutputOpLayout(tov::nn::TovN_Net_Stru* net, uint32_t op, uint32_t layout);

TOV_API uint64_t TovN_GetInputOpData(tov::nn::TovN_Net_Stru* net, uint32_t op);
TOV_API uint64_t TovN_GetOutputOpData(tov::nn::TovN_Net_Stru* net, uint32_t op);
TOV_API uint64_t TovN_GetInputData(tov::nn::TovN_Net_Stru* net, uint32_t i);
TOV_API uint64_t TovN_GetOutputData(tov::nn::TovN_Net_Stru* net, uint32_t i);

/// See reportSizes(). An output's sizes are worked out first where they are stale.
TOV_API int32_t TovN_GetInputOpShape(tov::nn::TovN_Net_Stru* net, uint32_t op, int32_t* out,
                                     int32_t capacity);
TOV_API int32_t TovN_GetOutputOpShape(tov::nn::TovN_Net_Stru* net, uint32_t op, int32_t* out,
                                      int32_t capacity);

TOV_API uint64_t TovN_GetWeightBuffer(tov::nn::TovN_Net_Stru* net);
/// 0 for a vector net, whose workspace is an aligned part of the caller's.
TOV_API uint64_t TovN_GetWorkspace(tov::nn::TovN_Net_Stru* net);

/// Numbers inside a graph that callers may change, by id. Ids are registered in ascending order, each with a
/// value appended. Graphs without the extension of the header have none.
TOV_API tov::nn::NetStatus TovN_RegisterOpParamId(tov::nn::TovN_Net_Stru* net, uint32_t id);
TOV_API void TovN_AppendOpParamValue(tov::nn::TovN_Net_Stru* net, uint32_t value);
TOV_API uint32_t TovN_GetOpParamOffset(tov::nn::TovN_Net_Stru* net, uint32_t id);
TOV_API void TovN_WriteOpParam(tov::nn::TovN_Net_Stru* net, uint32_t id, const void* value, uint32_t type);

TOV_C_END
