/*
 * Works out how far the cells of a warp move and which of their pixels have a source. The cell
 * size follows from the frame's longer side. A cell's four corners are projected through the model
 * and kept as shifts in 1/16 pixel, and from these the valid range is solved along the cell's
 * edges in whole numbers. The shifts must therefore be set before the range is asked for.
 */
#include "hdr/align/warp_cells.h"

#include <limits>

#include "base/numeric.h"

namespace tov {
namespace {

constexpr int kSub = 16;  // positions per pixel

/// Which steps along a cell's edge, 0 to `lastPixel`, have their counterpart at 0 or above and below `limit`.
/// The counterparts go from `from` to `to` in `length` steps.
struct Inside {
    int64_t first, last;
};
// Solves from + span * i / length for the step i, rounding inwards; `to` must be greater than
// `from`. With from = -40, to = 216 and 16 steps, first is 895 / 256 = 3, which lies at 8, while
// step 2 is still at -8.
Inside insideOf(int64_t from, int64_t to, int64_t limit, int64_t length, int64_t lastPixel) {
    const int64_t span = to - from;
    Inside in{0, lastPixel};
    if (from < 0) in.first = (span - from * length - 1) / span;
    if (to >= limit) {
        const int64_t room = (limit - from) * length;
        // The limit itself is outside, hence room - 1. Division cuts towards zero, so without room
        // a whole span is taken off first to get -1 or less.
        in.last = std::min(lastPixel, room > 1 ? (room - 1) / span : (room - span) / span);
    }
    return in;
}

/// In 1/16 pixel.
int shiftTo(double place, int from) {
    constexpr int64_t kMost = std::numeric_limits<int>::max();
    return static_cast<int>(clampTo(int64_t{truncSat<int>(kSub * place)} - kSub * from, -kMost, kMost));
}

}  // namespace

std::optional<__tag_point> KME_IsIntegerTranslation(const Perspective& model, MatSize size) {
    __tag_point corners[4];
    for (int i = 0; i < 4; ++i) {
        const int x = i % 2 * size.width, y = i / 2 * size.height;
        corners[i] = {x, y};
        if (model.denominator(x, y) <= 0) continue;
        const Perspective::Place at = model.project(x, y);
        // Rounding lets small deviations pass: at width 100, corners at 2.4 and 102.3 become 2 and
        // 102, which counts as a shift by 2.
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

int cellBits(int longerSide) {
    if (longerSide < 20) return 10;
    // A side of 640 gives k = 5, as it reaches 22 << 4 = 352 but not 704: 20 cells of 32 pixels.
    int k = 1;
    while (k < 10 && longerSide >= 22 << k) ++k;
    return k;
}

void KME_MapCellCorners(const Perspective& model, WarpCell& cell) {
    for (size_t i = 0; i < 4; ++i) {
        // The right and lower corners are the first pixels of the next cells, so neighbours share
        // them and their motion meets without a step.
        const int x = cell.x + (static_cast<int>(i % 2) << cell.k),
                  y = cell.y + (static_cast<int>(i / 2) << cell.k);
        cell.dx[i] = cell.dy[i] = 0;
        if (model.denominator(x, y) <= 0) continue;
        const Perspective::Place at = model.project(x, y);
        cell.dx[i] = shiftTo(at.x, x);
        cell.dy[i] = shiftTo(at.y, y);
    }
}

bool WarpCell::KME_GetCellValidRange(MatSize size, __tag_rect& valid) {
    const int side = 1 << k;
    const int width = std::min(side, size.width - x), height = std::min(side, size.height - y);
    std::array<int64_t, 4> toX, toY;
    for (size_t i = 0; i < 4; ++i) {
        toX[i] = int64_t{dx[i]} + kSub * (x + (static_cast<int>(i % 2) << k));
        toY[i] = int64_t{dy[i]} + kSub * (y + (static_cast<int>(i / 2) << k));
    }
    // insideOf() divides by these spans, so they have to be positive.
    if (toX[1] <= toX[0] || toX[3] <= toX[2] || toY[2] <= toY[0] || toY[3] <= toY[1]) return false;  // folded

    // Interpolation also reads the next pixel, so places must stay below the last column and row.
    const int64_t lastX = kSub * (size.width - 1), lastY = kSub * (size.height - 1);
    const Inside left = insideOf(toY[0], toY[2], lastY, side, height - 1),
                 right = insideOf(toY[1], toY[3], lastY, side, height - 1),
                 top = insideOf(toX[0], toX[1], lastX, side, width - 1),
                 bottom = insideOf(toX[2], toX[3], lastX, side, width - 1);
    const int64_t firstRow = std::max(left.first, right.first), lastRow = std::min(left.last, right.last);
    const int64_t firstCol = std::max(top.first, bottom.first);
    int64_t endCol = std::min(top.last, bottom.last) + 1;
    if ((toX[1] >= lastX || toX[3] >= lastX) && endCol % 4 == 0) --endCol;

    // Done before the return below, so that a cell wholly beyond one side narrows `valid` too.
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

}  // namespace tov
