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

}  // namespace tov
