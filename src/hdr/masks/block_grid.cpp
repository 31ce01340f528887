/*
 * Converts masks between pixels and framed cells with one numbering, in which pixel (x, y) belongs
 * to cell (1 + x / 4, 1 + y / 4), so that a mask can be judged coarsely and brought back.
 */
#include "hdr/masks/block_grid.h"

#include <algorithm>

namespace tov {

void hdrMaskToBlockGrid(Plane<const uint8_t> mask, Plane<uint8_t> cells) {
    for (int y = 0; y < cells.height; ++y) std::fill_n(cells.row(y), cells.width, uint8_t{0});
    for (int j = 0; j < mask.height / kHdrCell; ++j) {
        const uint8_t* const first = mask.row(kHdrCell * j);
        const uint8_t* const third = mask.row(kHdrCell * j + 2);
        for (int x = 0; x < mask.width / kHdrCell * kHdrCell; ++x) {
            if (first[x] | third[x]) cells.at(1 + x / kHdrCell, 1 + j) = 255;
        }
    }
}

void hdrBlockGridToMask(Plane<const uint8_t> cells, Plane<uint8_t> mask) {
    for (int y = 0; y < mask.height; ++y) {
        const int own = 1 + y / kHdrCell;
        // The first row of cells has only the frame above it and stands in for it. Elsewhere a set
        // cell (2, 2) marks columns 1 to 7 and rows 5 to 11.
        const uint8_t* const upper = cells.row(std::max(own - 1, 1));
        const uint8_t* const lower = y % kHdrCell ? cells.row(own) : upper;  // weight 0 on a cell's first row
        uint8_t* const out = mask.row(y);
        for (int x = 0; x < mask.width; ++x) {
            const int c = 1 + x / kHdrCell;
            int reached = upper[c] | lower[c];
            if (x % kHdrCell) reached |= upper[c + 1] | lower[c + 1];
            out[x] = reached ? 255 : 0;
        }
    }
}

}  // namespace tov
