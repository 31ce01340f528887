// Moves pictures cell by cell: what all warps share. The corners of a cell say how far it moves; in between,
// shifts are interpolated in whole numbers.
#pragma once

#include <algorithm>
#include <array>
#include <optional>

#include "hdr/align/perspective.h"
#include "imgproc/parallel/bands.h"

namespace tov {

/// A square of 2^k pixels of the destination, and the part of it that has a counterpart.
struct WarpCell {
    int x, y, k;
    std::array<int, 4> dx{}, dy{};  ///< 1/16 pixel; top left, top right, bottom left, bottom right
    __tag_rect part{};              ///< relative to the cell

    /// Finds the part, and narrows `valid` by what is missing of the cell. False when there is none.
    bool KME_GetCellValidRange(MatSize size, __tag_rect& valid);
};

/// Cells between 10 and 22 along the longer side.
int cellBits(int longerSide);

/// The motion in whole pixels, when that is all the corners of the frame show of it.
std::optional<__tag_point> KME_IsIntegerTranslation(const Perspective& model, MatSize size);

/// Sets the cell's shifts.
void KME_MapCellCorners(const Perspective& model, WarpCell& cell);

/// A stretch of a row of the destination, and where its pixels come from.
struct MovedRow {
    int y, first, end;
    int64_t shiftX, shiftY;  ///< of the first pixel, in 1/2^unit
    int64_t stepX, stepY;    ///< by which each next one moves farther
    int unit;

    struct Place {
        int64_t x, y;
        int wx, wy;  ///< 1/16 of the way to the next pixel
    };
    Place at(int column) const {
        const int64_t toX = shiftX + (column - first) * stepX, toY = shiftY + (column - first) * stepY;
        return {column + (toX >> unit), y + (toY >> unit), static_cast<int>(toX >> (unit - 4)) & 15,
                static_cast<int>(toY >> (unit - 4)) & 15};
    }
};

/// Calls warpRow(row) for each row of the cell's part.
template <class WarpRow>
void forMovedRows(const WarpCell& cell, const WarpRow& warpRow) {
    const int side = 1 << cell.k;
    for (int v = cell.part.top; v < cell.part.bottom; ++v) {
        const auto edge = [&](const std::array<int, 4>& d, size_t i) {
            return int64_t{d[i]} * side + (int64_t{d[i + 2]} - d[i]) * v;
        };
        const int64_t stepX = edge(cell.dx, 1) - edge(cell.dx, 0),
                      stepY = edge(cell.dy, 1) - edge(cell.dy, 0);
        warpRow(MovedRow{cell.y + v, cell.x + cell.part.left, cell.x + cell.part.right,
                         edge(cell.dx, 0) * side + stepX * cell.part.left,
                         edge(cell.dy, 0) * side + stepY * cell.part.left, stepX, stepY, 2 * cell.k + 4});
    }
}

/// Cuts a picture into cells of 2^k pixels, lets findCorners(cell) set their shifts, and calls warpRow for
/// the rows of what has a counterpart inside `region`. Returns the rectangle in which everything has one,
/// whatever the region. Without a warp that writes, it only measures.
template <class FindCorners, class WarpRow>
__tag_rect forCells(QcvParallelPool* pool, MatSize size, int k, const __tag_rect& region,
                    const FindCorners& findCorners, const WarpRow& warpRow) {
    constexpr int kBands = 4;
    std::array<__tag_rect, kBands> valid;
    valid.fill({0, 0, size.width, size.height});
    const int firstRow = region.top >> k, firstCol = region.left >> k;
    const int endRow = ((region.bottom - 1) >> k) + 1, endCol = ((region.right - 1) >> k) + 1;
    forBands(pool, endRow - firstRow, bands(kBands), [&](int first, int end, int band) {
        for (int j = firstRow + first; j < firstRow + end; ++j) {
            for (int i = firstCol; i < endCol; ++i) {
                WarpCell cell{i << k, j << k, k};
                findCorners(cell);
                if (!cell.KME_GetCellValidRange(size, valid[static_cast<size_t>(band)])) continue;
                cell.part = {std::max(cell.part.left, region.left - cell.x),
                             std::max(cell.part.top, region.top - cell.y),
                             std::min(cell.part.right, region.right - cell.x),
                             std::min(cell.part.bottom, region.bottom - cell.y)};
                if (cell.part.left < cell.part.right) forMovedRows(cell, warpRow);
            }
        }
    });
    __tag_rect all = valid[0];
    for (const __tag_rect& v : valid) {
        all = {std::max(all.left, v.left), std::max(all.top, v.top), std::min(all.right, v.right),
               std::min(all.bottom, v.bottom)};
    }
    return all;
}

/// Between a pixel, the next one, and the two below, at (wx, wy) / 16; in 1/256.
template <class T>
int between(const T* upper, const T* lower, int next, int wx, int wy) {
    const int left = 16 * upper[0] + (lower[0] - upper[0]) * wy;
    const int right = 16 * upper[next] + (lower[next] - upper[next]) * wy;
    return 16 * left + (right - left) * wx;
}

}  // namespace tov
