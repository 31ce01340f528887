// Blocks of the process heap for callers that want 16 bytes of alignment. Operators take their working memory
// from scratch().
#pragma once

#include <cstdint>

#include "tovalin/export.h"

TOV_C_BEGIN

/// At least `size` bytes, or null.
TOV_API void* mf_TovN_FastMalloc_Align16Byte(int64_t size);
TOV_API void mf_TovN_FastFree_Align16Byte(void* block);

TOV_C_END
