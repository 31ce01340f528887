// Operations on grids of cell weights, which have a border of one cell: marks that stand alone, edges that a
// moved frame doesn't show, cells that no frame has taken.
#pragma once

#include <cstdint>
#include <type_traits>

#include "base/plane.h"
#include "base/status.h"
#include "hdr/shot/align_state.h"

namespace tov {

using CellMap = Plane<int16_t>;

/// The caller's cells, rows `pitch` cells apart. What is only read is never written.
template <class T>
CellMap cellMap(T* cells, int width, int height, int pitch) {
    static_assert(sizeof(T) == sizeof(int16_t));
    return {reinterpret_cast<int16_t*>(const_cast<std::remove_const_t<T>*>(cells)), width, height,
            ptrdiff_t{pitch} * ptrdiff_t{sizeof(T)}};
}

/// What a grid of weights says instead of a weight.
enum CellMark : int16_t {
    kMismatch = -1,  ///< the frame shows something else
    kGhost = -2,     ///< something has moved there
    kTakeover = -3,  ///< something has moved, and this frame shows it best
    kClipped = 1,    ///< it shows only that it is too bright
};

/// Copies a block's 8 x 8 cells to their places; those beyond the grid are dropped.
void placeBlock(const uint16_t* block, int cellsX, int cellsY, int blockX, int blockY, CellMap map);

/// Replaces cells that a frame moved by `by` pixels doesn't cover, and two at every side, by the nearest
/// covered ones. Only `cols` x `rows` cells can be covered.
void fillUncovered(CellMap map, HdrShift by, int cols, int rows);

/// Marks with three unmarked neighbours go; a weight between four marks becomes one.
void dropLonelyMarks(CellMap from, CellMap to);

/// Marks become 0, and the weights of each cell add up to 256 at least. `brightest` may be null.
void giveEachCellWeight(CellMap reference, CellMap darkest, CellMap brightest);

/// The smallest value of (2 radius + 1)^2 cells where that is at most `most`, else the cell's own.
void spreadLow(CellMap from, CellMap to, int radius, int most);

}  // namespace tov
