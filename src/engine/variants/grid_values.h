// Values at the vertices of a bilateral grid: brought there from pixels, blurred, and brought back. Made for
// the grid of hashed_grid.h, and right for any.
#pragma once

#include "engine/solver/bilateral_grid.h"

namespace tov {

/// Sums of the pixels' values for each vertex; `pixels` has the grid's size.
void hashedGridSplatF32(const BilateralGrid& grid, Plane<const float> pixels, float* sums);
void hashedGridSplatU32(const BilateralGrid& grid, Plane<const uint32_t> pixels, uint32_t* sums);
void hashedGridSplatIntToF32(const BilateralGrid& grid, Plane<const int32_t> pixels, float* sums);
/// Gives each pixel its vertex's value.
void hashedGridSliceU32(const BilateralGrid& grid, const uint32_t* values, Plane<uint32_t> pixels);
void hashedGridSliceF32ToInt(const BilateralGrid& grid, const float* values, Plane<int32_t> pixels);
void hashedGridSliceU8(const BilateralGrid& grid, const uint8_t* values, Plane<uint8_t> pixels);

/// out = B in, where a vertex counts ten times and each linked one once. `out` isn't `in`.
void hashedGridBlur(const BilateralGrid& grid, const float* in, float* out);

/// A matrix of which only the entries that aren't 0 are stored, column by column, rows ascending.
struct SparseMatrixF {
    int32_t rows = 0, columns = 0;
    Buf<int64_t> starts;  ///< of each column, and behind the last one
    Buf<int32_t> inner;   ///< the entries' rows
    Buf<float> values;
};
/// out = B in. Invalid: as many rows as the grid has vertices are needed.
Status hashedGridBlurSparse(const BilateralGrid& grid, const SparseMatrixF& in, SparseMatrixF& out);

}  // namespace tov
