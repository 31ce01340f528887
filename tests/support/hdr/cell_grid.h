// A context with grids of cells, without frames behind them.
#pragma once

#include "support/hdr/many_frames.h"

namespace tov::test {

/// Frame 0 is the reference, 1 the darkest and 2 the brightest.
inline Context cellContext(int cols, int rows) {
    Context c = makeContext();
    c->frameCount = 3;
    c->evLargestIndex = 1;
    c->evSmallestIndex = 2;
    c->blockCols = cols;
    c->blockRows = rows;
    c->frameGridCols = cols + 2;
    c->frameGridRows = rows + 2;
    c->localGridCols = (cols + 7) / 8 + 2;
    c->localGridRows = (rows + 7) / 8 + 2;
    c->blockGrids = Buf<uint16_t>::zeroed(int64_t{12} * c->gridCells());
    return c;
}

}  // namespace tov::test
