// Memory inside a network's buffer, and bookkeeping of memory outside it.
//
// The object heap hands out parts of the buffer itself: all records live there, and refer to each other by
// offset. A parameter heap only counts: it manages positions in the workspace or among the weights. An
// allocation that can't be served gives 0 and changes nothing.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

TOV_C_BEGIN

/// Makes an empty heap of a buffer. Null if it has fewer than 17 bytes.
TOV_API tov::nn::TovN_Net_Stru* TovN_HeapInit(void* buffer, uint32_t size);
/// The offset of `size` bytes, aligned to 8 and not cleared. Free them with the same size.
TOV_API uint32_t TovN_HeapAlloc(tov::nn::TovN_Net_Stru* net, uint32_t size);
TOV_API void TovN_HeapFree(tov::nn::TovN_Net_Stru* net, uint32_t offset, uint32_t size);
/// Logs the free blocks.
TOV_API void TovN_HeapDump(tov::nn::TovN_Net_Stru* net);

/// `heap` is the offset of a TovN_Vec. It starts with `size` free positions from `base` on. Returns the
/// offset of its list, 0 if the object heap is full.
TOV_API uint32_t TovN_ParamHeapInit(tov::nn::TovN_Net_Stru* net, uint32_t heap, uint32_t base, uint32_t size);
/// Sizes are rounded up to 4.
TOV_API uint32_t TovN_ParamHeapAlloc(tov::nn::TovN_Net_Stru* net, uint32_t heap, uint32_t size);
/// The range is lost if it needs an entry of its own and the object heap has no room for that.
TOV_API void TovN_ParamHeapFree(tov::nn::TovN_Net_Stru* net, uint32_t heap, uint32_t position, uint32_t size);
TOV_API void TovN_ParamHeapRelease(tov::nn::TovN_Net_Stru* net, uint32_t heap);
TOV_API void TovN_ParamHeapDump(tov::nn::TovN_Net_Stru* net, uint32_t heap);

/// Logs the object heap and the free positions among the weights.
TOV_API void TovN_ReportHeaps(tov::nn::TovN_Net_Stru* net);

TOV_C_END
