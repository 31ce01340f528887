// Values at the vertices of a bilateral grid, however it was built: brought there from pixels, blurred, and
// brought back.
#pragma once

#include "engine/solver/bilateral_grid.h"

namespace tov {

/// Sums of the pixels' values for each vertex of any grid; `pixels` has its size.
template <class Sum, class T>
void gridSplat(const BilateralGrid& grid, Plane<const T> pixels, Sum* sums) {
    for (int v = 0; v < grid.vertexCount; ++v) sums[v] = 0;
    for (int y = 0; y < grid.height; ++y) {
        const int32_t* const vertex = grid.vertexOfPixel.data() + int64_t{y} * grid.width;
        const T* const from = pixels.row(y);
        for (int x = 0; x < grid.width; ++x) sums[vertex[x]] += static_cast<Sum>(from[x]);
    }
}

/// Gives each pixel convert(its vertex's value).
template <class T, class Value, class Convert>
void gridSlice(const BilateralGrid& grid, const Value* values, Plane<T> pixels, Convert convert) {
    for (int y = 0; y < grid.height; ++y) {
        const int32_t* const vertex = grid.vertexOfPixel.data() + int64_t{y} * grid.width;
        T* const to = pixels.row(y);
        for (int x = 0; x < grid.width; ++x) to[x] = convert(values[vertex[x]]);
    }
}

void gridSplatF32(const BilateralGrid& grid, Plane<const float> pixels, float* sums);
void gridSplatU32(const BilateralGrid& grid, Plane<const uint32_t> pixels, uint32_t* sums);
void gridSplatIntToF32(const BilateralGrid& grid, Plane<const int32_t> pixels, float* sums);
void gridSliceU32(const BilateralGrid& grid, const uint32_t* values, Plane<uint32_t> pixels);
void gridSliceF32ToInt(const BilateralGrid& grid, const float* values, Plane<int32_t> pixels);
void gridSliceU8(const BilateralGrid& grid, const uint8_t* values, Plane<uint8_t> pixels);

/// out = B in, where a vertex counts ten times and each linked one once. `out` isn't `in`.
void gridBlur(const BilateralGrid& grid, const float* in, float* out);

/// A matrix of which only the entries that aren't 0 are stored, column by column, rows ascending.
struct SparseMatrixF {
    int32_t rows = 0, columns = 0;
    Buf<int64_t> starts;  ///< of each column, and behind the last one
    Buf<int32_t> inner;   ///< the entries' rows
    Buf<float> values;
};
/// out = B in. Invalid: as many rows as the grid has vertices are needed.
Status gridBlurSparse(const BilateralGrid& grid, const SparseMatrixF& in, SparseMatrixF& out);

}  // namespace tov
