// Weights in the order in which matrix products of other builds of the engine read them.
//
// The source is a matrix of `rows` rows, one for each output map, and `columns`. An interleaved panel holds
// some rows column by column. As many rows as possible go into wide panels, the rest into panels of 4, the
// last of them filled up with zeros: room for `columns` times `rows`, rounded up to 4, is needed.
#pragma once

#include <cstdint>

#include "tovalin/export.h"

TOV_C_BEGIN

/// Wide panels of 16 and 12 rows of floats.
TOV_API void mf_interleave_kernel_16(const float* source, float* target, int32_t rows, int32_t columns);
TOV_API void mf_interleave_kernel_12(const float* source, float* target, int32_t rows, int32_t columns);
/// Wide panels of 8 rows of bytes, and none.
TOV_API void mf_interleave_kernel_u8_8(const uint8_t* source, uint8_t* target, int32_t rows, int32_t columns);
TOV_API void mf_interleave_kernel_u8(const uint8_t* source, uint8_t* target, int32_t rows, int32_t columns);
/// Blocks of 4 rows: their 4x4 tiles row by row, then the columns that are left, each with its 4 values. Rows
/// that are left are copied.
TOV_API void mf_KernelTrans(const float* source, float* target, int32_t rows, int32_t columns);

TOV_C_END
