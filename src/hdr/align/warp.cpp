/*
 * Moves the three planes of a working frame by a perspective model. A model whose corners show
 * just a whole-pixel shift becomes a plain copy of rows. Any other goes through the shared cell
 * walk with two callbacks: one sets a cell's corner shifts, the other writes each stretch of a row
 * it is handed.
 */
#include "hdr/align/warp.h"

#include "hdr/align/warp_cells.h"

namespace tov {
namespace {

__tag_rect shiftFrame(const Yuv444& src, Yuv444& dst, __tag_point by, MatSize size) {
    // Destination column x reads x + by.x, so at width 100 a by.x of 3 leaves columns 0 to 96, and
    // -3 leaves 3 to 99.
    const __tag_rect part = {std::max(-by.x, 0), std::max(-by.y, 0), std::min(size.width, size.width - by.x),
                             std::min(size.height, size.height - by.y)};
    if (part.left >= part.right || part.top >= part.bottom) return {0, 0, 0, 0};
    const auto copy = [&](const ImageMat& from, ImageMat& to) {
        for (int y = part.top; y < part.bottom; ++y) {
            std::copy_n(from.row(y + by.y) + part.left + by.x, part.right - part.left, to.row(y) + part.left);
        }
    };
    copy(src.y, dst.y);
    copy(src.u, dst.u);
    copy(src.v, dst.v);
    return part;
}

}  // namespace

__tag_rect KME_AlignImage_Perspective(QcvParallelPool* pool, const Yuv444& src, Yuv444& dst,
                                      const Perspective& model) {
    const MatSize size{dst.y.cols, dst.y.rows};
    if (const auto shift = KME_IsIntegerTranslation(model, size)) return shiftFrame(src, dst, *shift, size);
    const auto corners = [&](WarpCell& cell) { KME_MapCellCorners(model, cell); };
    const auto warpRow = [&, y = src.y.plane(), u = src.u.plane(), v = src.v.plane()](const MovedRow& row) {
        uint8_t *const toY = dst.y.row(row.y), *const toU = dst.u.row(row.y), *const toV = dst.v.row(row.y);
        const auto pixel = [](Plane<const uint8_t> from, const MovedRow::Place& at) {
            // The next pixel and the row below are read even at weight 0; the cells' parts end
            // early enough for both to exist.
            const uint8_t* const upper = from.data + at.y * from.pitch + at.x;
            return static_cast<uint8_t>(between(upper, upper + from.pitch, 1, at.wx, at.wy) >> 8);
        };
        for (int x = row.first; x < row.end; ++x) {
            const MovedRow::Place at = row.at(x);
            toY[x] = pixel(y, at);
            toU[x] = pixel(u, at);
            toV[x] = pixel(v, at);
        }
    };
    return forCells(pool, size, cellBits(std::max(size.width, size.height)), {0, 0, size.width, size.height},
                    corners, warpRow);
}

}  // namespace tov
