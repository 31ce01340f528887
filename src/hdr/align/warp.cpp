#include "hdr/align/warp.h"

#include <algorithm>
#include <array>
#include <optional>

#include "base/numeric.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

constexpr int kSub = 16;  // positions per pixel

struct Size {
    int width, height;
};

/// The motion in whole pixels, when that is all the corners of the frame show of it.
std::optional<__tag_point> KME_IsIntegerTranslation(const Perspective& model, Size size) {
    __tag_point corners[4];
    for (int i = 0; i < 4; ++i) {
        const int x = i % 2 * size.width, y = i / 2 * size.height;
        corners[i] = {x, y};
        if (model.denominator(x, y) <= 0) continue;
        const Perspective::Place at = model.project(x, y);
        corners[i] = {truncSat<int>(std::round(at.x)), truncSat<int>(std::round(at.y))};
    }
    for (int i = 1; i < 4; ++i) {
        if (int64_t{corners[i].x} - corners[0].x != i % 2 * size.width ||
            int64_t{corners[i].y} - corners[0].y != i / 2 * size.height) {
            return {};
        }
    }
    return corners[0];
}

__tag_rect shiftFrame(const Yuv444& src, Yuv444& dst, __tag_point by, Size size) {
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

/// Cells of 2^k pixels: between 10 and 22 along the longer side.
int cellBits(int longerSide) {
    if (longerSide < 20) return 10;
    int k = 1;
    while (k < 10 && longerSide >= 22 << k) ++k;
    return k;
}

/// A square of the destination: how far its corners' counterparts lie away, and the part of it that has any.
struct Cell {
    int x, y, k;
    std::array<int, 4> dx, dy;  ///< 1/16 pixel; top left, top right, bottom left, bottom right
    __tag_rect part;            ///< relative to the cell

    Cell(int column, int row, int bits, const Perspective& model)
        : x(column << bits), y(row << bits), k(bits) {
        for (size_t i = 0; i < 4; ++i) {
            const int cx = x + (static_cast<int>(i % 2) << k), cy = y + (static_cast<int>(i / 2) << k);
            dx[i] = dy[i] = 0;
            if (model.denominator(cx, cy) <= 0) continue;
            const Perspective::Place at = model.project(cx, cy);
            dx[i] = truncSat<int>(kSub * at.x) - kSub * cx;
            dy[i] = truncSat<int>(kSub * at.y) - kSub * cy;
        }
    }

    /// Finds the part, and narrows `valid` by what is missing of the cell. False when there is none.
    bool clip(Size size, __tag_rect& valid);
};

/// Which steps along a cell's edge, 0 to `lastPixel`, have their counterpart at 0 or above and below `limit`.
/// The counterparts go from `from` to `to` in `length` steps.
struct Inside {
    int64_t first, last;
};
Inside insideOf(int64_t from, int64_t to, int64_t limit, int64_t length, int64_t lastPixel) {
    const int64_t span = to - from;
    Inside in{0, lastPixel};
    if (from < 0) in.first = (span - from * length - 1) / span;
    if (to >= limit) {
        const int64_t room = (limit - from) * length;
        in.last = std::min(lastPixel, room > 1 ? (room - 1) / span : (room - span) / span);
    }
    return in;
}

bool Cell::clip(Size size, __tag_rect& valid) {
    const int side = 1 << k;
    const int width = std::min(side, size.width - x), height = std::min(side, size.height - y);
    std::array<int64_t, 4> toX, toY;
    for (size_t i = 0; i < 4; ++i) {
        toX[i] = int64_t{dx[i]} + kSub * (x + (static_cast<int>(i % 2) << k));
        toY[i] = int64_t{dy[i]} + kSub * (y + (static_cast<int>(i / 2) << k));
    }
    if (toX[1] <= toX[0] || toX[3] <= toX[2] || toY[2] <= toY[0] || toY[3] <= toY[1]) return false;  // folded

    const int64_t lastX = kSub * (size.width - 1), lastY = kSub * (size.height - 1);
    const Inside left = insideOf(toY[0], toY[2], lastY, side, height - 1),
                 right = insideOf(toY[1], toY[3], lastY, side, height - 1),
                 top = insideOf(toX[0], toX[1], lastX, side, width - 1),
                 bottom = insideOf(toX[2], toX[3], lastX, side, width - 1);
    const int64_t firstRow = std::max(left.first, right.first), lastRow = std::min(left.last, right.last);
    const int64_t firstCol = std::max(top.first, bottom.first);
    int64_t endCol = std::min(top.last, bottom.last) + 1;
    if ((toX[1] >= lastX || toX[3] >= lastX) && endCol % 4 == 0) --endCol;

    if (firstRow >= height) valid.top = std::max(valid.top, y + height);
    if (lastRow < 0) valid.bottom = std::min(valid.bottom, y);
    if (firstCol >= width) valid.left = std::max(valid.left, x + width);
    if (endCol <= 0) valid.right = std::min(valid.right, x);
    if (firstRow > lastRow || firstCol >= endCol || lastRow < 0 || endCol <= 0) return false;

    part = {static_cast<int>(firstCol), static_cast<int>(firstRow), static_cast<int>(endCol),
            static_cast<int>(lastRow) + 1};
    if (part.left > 0) valid.left = std::max(valid.left, x + part.left);
    if (part.top > 0) valid.top = std::max(valid.top, y + part.top);
    if (part.right < width) valid.right = std::min(valid.right, x + part.right);
    if (part.bottom < height) valid.bottom = std::min(valid.bottom, y + part.bottom);
    return true;
}

/// Between four neighbours, at (wx, wy) / 16.
uint8_t sample(const ImageMat& plane, int64_t x, int64_t y, int wx, int wy) {
    const uint8_t *const upper = plane.data + y * plane.step + x, *const lower = upper + plane.step;
    const int left = kSub * upper[0] + (lower[0] - upper[0]) * wy;
    const int right = kSub * upper[1] + (lower[1] - upper[1]) * wy;
    return static_cast<uint8_t>((kSub * left + (right - left) * wx) >> 8);
}

void KME_WarpCell_Planar444(const Cell& cell, const Yuv444& src, Yuv444& dst) {
    const int side = 1 << cell.k, unit = 2 * cell.k + 4;  // bits of a shift's fraction
    for (int v = cell.part.top; v < cell.part.bottom; ++v) {
        const auto edge = [&](const std::array<int, 4>& d, size_t i) {
            return int64_t{d[i]} * side + int64_t{d[i + 2] - d[i]} * v;
        };
        const int64_t stepX = edge(cell.dx, 1) - edge(cell.dx, 0),
                      stepY = edge(cell.dy, 1) - edge(cell.dy, 0);
        int64_t shiftX = edge(cell.dx, 0) * side + stepX * cell.part.left;
        int64_t shiftY = edge(cell.dy, 0) * side + stepY * cell.part.left;
        const int y = cell.y + v;
        uint8_t *const outY = dst.y.row(y), *const outU = dst.u.row(y), *const outV = dst.v.row(y);
        for (int x = cell.x + cell.part.left; x < cell.x + cell.part.right; ++x) {
            const int64_t fromX = x + (shiftX >> unit), fromY = y + (shiftY >> unit);
            const int wx = static_cast<int>(shiftX >> (unit - 4)) & 15,
                      wy = static_cast<int>(shiftY >> (unit - 4)) & 15;
            outY[x] = sample(src.y, fromX, fromY, wx, wy);
            outU[x] = sample(src.u, fromX, fromY, wx, wy);
            outV[x] = sample(src.v, fromX, fromY, wx, wy);
            shiftX += stepX;
            shiftY += stepY;
        }
    }
}

}  // namespace

__tag_rect KME_AlignImage_Perspective(QcvParallelPool* pool, const Yuv444& src, Yuv444& dst,
                                      const Perspective& model) {
    const Size size{dst.y.cols, dst.y.rows};
    if (const auto shift = KME_IsIntegerTranslation(model, size)) return shiftFrame(src, dst, *shift, size);

    constexpr int kBands = 4;
    const __tag_rect whole = {0, 0, size.width, size.height};
    std::array<__tag_rect, kBands> valid;
    valid.fill(whole);
    const int k = cellBits(std::max(size.width, size.height));
    const int cols = (size.width + (1 << k) - 1) >> k, rows = (size.height + (1 << k) - 1) >> k;
    forBands(pool, rows, bands(kBands), [&](int first, int end, int band) {
        for (int j = first; j < end; ++j) {
            for (int i = 0; i < cols; ++i) {
                Cell cell(i, j, k, model);
                if (cell.clip(size, valid[static_cast<size_t>(band)])) KME_WarpCell_Planar444(cell, src, dst);
            }
        }
    });
    __tag_rect all = whole;
    for (const __tag_rect& v : valid) {
        all = {std::max(all.left, v.left), std::max(all.top, v.top), std::min(all.right, v.right),
               std::min(all.bottom, v.bottom)};
    }
    return all;
}

}  // namespace tov
