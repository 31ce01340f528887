// A context with grids of cells, without frames behind them.
#pragma once

#include "support/hdr/many_frames.h"

namespace tov::test {

/// Frame 0 is the reference, 1 the darkest and 2 the brightest.
inline Context cellContext(int cols, int rows) {
    Context c = makeContext();
    c->frames.frameCount = 3;
    c->exposures.evLargestIndex = 1;
    c->exposures.evSmallestIndex = 2;
    c->blocks.blockCols = cols;
    c->blocks.blockRows = rows;
    c->blocks.frameGridCols = cols + 2;
    c->blocks.frameGridRows = rows + 2;
    c->shifts.localGridCols = (cols + 7) / 8 + 2;
    c->shifts.localGridRows = (rows + 7) / 8 + 2;
    c->blocks.blockGrids = Buf<uint16_t>::zeroed(int64_t{kBlockGrids} * c->blocks.gridCells());
    return c;
}

}  // namespace tov::test
