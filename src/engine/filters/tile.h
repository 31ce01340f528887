// Rows cut into tiles, so that a filter's intermediate values stay on the stack: nothing is allocated, and
// nothing can fail.
#pragma once

#include <algorithm>

#include "imgproc/parallel/bands.h"

namespace tov {

/// The columns [left, right) of a row, and the part [first, end) of the image that reaches `kMargin` further
/// on both sides.
struct Tile {
    static constexpr int kWidth = 1024;
    static constexpr int kMargin = 4;

    int left, right;
    int first, end;

    /// Intermediate values of one row; the element of column x is at index(x).
    template <class T>
    using Row = T[kWidth + 2 * kMargin];
    int index(int x) const { return x - left + kMargin; }

    /// Repeats the outermost values of `row` for the columns outside the image. Neighbours in the same of
    /// several interleaved channels are `channels` apart.
    template <class T>
    void repeatEdges(Row<T>& row, int channels = 1) const {
        for (int i = index(first) - 1; i >= 0; --i) row[i] = row[i + channels];
        for (int i = index(end); i < index(right) + kMargin; ++i) row[i] = row[i - channels];
    }
};

/// Calls body(tile, y) for all tiles of all rows.
template <class Body>
void forTiles(QcvParallelPool* pool, int width, int height, Body&& body) {
    forBands(pool, height, bands(8), [&](int firstRow, int endRow, int) {
        for (int left = 0; left < width; left += Tile::kWidth) {
            const int right = std::min(left + Tile::kWidth, width);
            const Tile tile{left, right, std::max(left - Tile::kMargin, 0),
                            std::min(right + Tile::kMargin, width)};
            for (int y = firstRow; y < endRow; ++y) body(tile, y);
        }
    });
}

}  // namespace tov
