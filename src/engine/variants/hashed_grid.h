// The bilateral grid once more, with its vertices found by sorting: cell and levels of each pixel make one
// number, and every number that occurs is a vertex. Needs no table of all levels, so sigmas may be fine. The
// refinement stages build the grid of engine/solver/bilateral_grid.h, which is faster; hosts of this one
// solve with initBilateralSolverFromGrid.
#pragma once

#include "engine/solver/bilateral_grid.h"

namespace tov {

/// Its vertices are in the order of their hashes.
struct HashedBilateralGrid : BilateralGrid {
    /// Of the cell's column and row, luma, and both chroma channels.
    static constexpr uint64_t strides[5] = {1, 255, 65025, 16581375, 4228250625};

    Buf<uint64_t> hashes;  ///< of each vertex; there may be room for more
};

/// Invalid: chroma that doesn't fit, sigmas below 2, and pictures of more than 255 cells across or down,
/// whose hashes would no longer be unique.
Status buildHashedGrid(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<const ChromaPair> chroma,
                       const GridSigmas& sigmas, HashedBilateralGrid& grid);
inline constexpr auto& buildHashedGridParallel = buildHashedGrid;  ///< with a pool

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

void hashedGridSplatF32(const BilateralGrid& grid, Plane<const float> pixels, float* sums);
void hashedGridSplatU32(const BilateralGrid& grid, Plane<const uint32_t> pixels, uint32_t* sums);
void hashedGridSplatIntToF32(const BilateralGrid& grid, Plane<const int32_t> pixels, float* sums);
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
