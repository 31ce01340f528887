/*
 * Smooths an image tile by tile with the weights 1 2 1 in both directions. For each row it first
 * sums three rows down every column, then combines three neighbouring sums into a pixel, so the
 * vertical work is done once per column.
 */
#include "engine/variants/gaussian.h"

#include "engine/filters/tile.h"
#include "engine/postproc/mirror.h"

namespace tov {

void gaussian3x3MT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    const int width = src.width, height = src.height;
    forTiles(pool, width, height, [=](const Tile& tile, int y) {
        const uint8_t* const above = src.row(mirrored(y - 1, height));
        const uint8_t* const at = src.row(y);
        const uint8_t* const below = src.row(mirrored(y + 1, height));
        Tile::Row<uint16_t> sums;  // of each column
        for (int x = tile.first; x < tile.end; ++x) {
            // At most 4 * 255 = 1020, which fits 16 bits.
            sums[tile.index(x)] = static_cast<uint16_t>(above[x] + 2 * at[x] + below[x]);
        }
        // Copies a finished sum, so it has to run after the loop above. Only tiles at the image's
        // edge need it.
        const auto mirror = [&](int x) { sums[tile.index(x)] = sums[tile.index(mirrored(x, width))]; };
        if (tile.left == 0) mirror(-1);
        if (tile.right == width) mirror(width);

        uint8_t* __restrict const out = dst.row(y);
        for (int x = tile.left; x < tile.right; ++x) {
            const int i = tile.index(x);
            // The weights add up to 16, and the 8 rounds: nine pixels of 255 give (4080 + 8) >> 4
            // = 255.
            out[x] = static_cast<uint8_t>((sums[i - 1] + 2 * sums[i] + sums[i + 1] + 8) >> 4);
        }
    });
}

}  // namespace tov
