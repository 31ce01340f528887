/*
 * Reduces pixels to cells by averaging, then fills the outer cells from those inside; markCells()
 * turns the means into yes or no.
 */
#include "hdr/ghosts/cells.h"

#include "hdr/masks/block_grid.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace tov {

void GetBlockMeanMap(ConstMask pixels, Mask cells) {
    const int width = cells.width, height = cells.height;
    // Only the first and third row of a cell are read, so three remaining rows are enough: a
    // height of 7 gives 2 rows of cells.
    const int cols = std::min(pixels.width / kHdrCell, width - 2),
              rows = std::min((pixels.height + 1) / kHdrCell, height - 2);
    for (int j = 0; j < rows; ++j) {
        const uint8_t *const first = pixels.row(kHdrCell * j), *const third = pixels.row(kHdrCell * j + 2);
        for (int i = 0; i < cols; ++i) {
            int sum = 0;
            for (int x = kHdrCell * i; x < kHdrCell * (i + 1); ++x) sum += first[x] + third[x];
            cells.at(i + 1, j + 1) = static_cast<uint8_t>(sum >> 3);
        }
    }
    if (width < 3 || height < 4) return;
    std::copy_n(cells.row(1) + 1, width - 2, cells.row(0) + 1);
    for (int y : {height - 2, height - 1}) std::copy_n(cells.row(height - 3), width, cells.row(y));
    // Comes after the rows, so that the corners are filled too.
    for (int y = 0; y < height; ++y) {
        cells.at(0, y) = cells.at(1, y);
        cells.at(width - 1, y) = cells.at(width - 2, y);
    }
}

void markCells(ConstMask pixels, Mask cells) {
    // GetBlockMeanMap() can leave cells unwritten, which must read as clear.
    clear(cells);
    GetBlockMeanMap(pixels, cells);
    combine(cells, [](int mean) { return mean ? 255 : 0; });
}

void coverEdges(Mask cells, int width) {
    KME_SetExtendEdge_UInt8_size(cells.data, cells.width, cells.height, width);
}

}  // namespace tov
