// The coarse grid of the ghost stage, where whole regions are judged: a cell for 4 x 4 pixels of the reduced
// frames, and one more on every side. Cell (1, 1) covers the pixels from (0, 0) on.
#pragma once

#include "hdr/ghosts/mask_set.h"

namespace tov {

/// The mean of the first and third row of each cell's pixels. Cells without pixels, such as the frame, repeat
/// their neighbours'; a last column that is only partly covered keeps its values.
void GetBlockMeanMap(ConstMask pixels, Mask cells);

/// Sets every cell with a pixel in those rows, and clears the others. hdrMaskToBlockGrid() leaves the frame
/// clear instead, and a last row of cells that isn't whole.
void markCells(ConstMask pixels, Mask cells);

/// Repeats the nearest cells inside over the outermost ones: `width` on the left and at the top, one more on
/// the right and at the bottom.
void coverEdges(Mask cells, int width = 1);

}  // namespace tov
