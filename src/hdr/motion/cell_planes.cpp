#include "hdr/motion/cell_planes.h"

#include <algorithm>
#include <cstdlib>

#include "hdr/motion/pyramid_search.h"
#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

constexpr int kCell = 32;

/// The whole cells that a shift goes back by, rounded up, and how much of the first one counts, 1 to kCell.
struct CellStep {
    CellStep(int shift, int cell) {
        cells = -shift / cell - (shift > 0 && shift % cell ? 1 : 0);
        first = cell + shift + cells * cell;
    }
    int cells, first;
};

/// Into a grid with a border of one cell, which repeats the nearest.
void addBorder(const KmeExpContext& c, const uint16_t* cells, int16_t* bordered) {
    KME_ExtendSize_Int16(reinterpret_cast<const int16_t*>(cells), bordered, c.blocks.blockCols,
                         c.blocks.blockRows);
}

Status open(const KmeExpContext& c, Buf<int16_t>& grid) {
    if (!grid) grid = Buf<int16_t>::zeroed(c.blocks.gridCells(), c.memory);
    return grid ? Status::ok : Status::noMemory;
}

}  // namespace

Status findExposureNeed(KmeExpContext& c) {
    constexpr int kStride = 16, kBorder = 1;  // cells
    const int cols = std::max(c.shifts.localGridCols - 2, 0), rows = std::max(c.shifts.localGridRows - 2, 0);
    auto least = Buf<int16_t>::zeroed(int64_t{cols} * rows, c.memory);
    if (!least || !c.blocks.blockGrids) return Status::noMemory;
    const Plane<uint16_t> cells{c.blocks.blockGrid(c.exposures.evMiddleIndex), c.blocks.blockCols,
                                c.blocks.blockRows, c.blocks.blockCols * 2};
    c.align.exposureNeed = 0;
    for (int by = 0; by < rows; ++by)
        for (int bx = 0; bx < cols; ++bx) {
            const int left = bx * kStride + kBorder, top = by * kStride + kBorder;
            const int right = std::min(left + kStride - 2 * kBorder, cells.width),
                      bottom = std::min(top + kStride - 2 * kBorder, cells.height);
            int low = 255, high = 0;
            for (int y = top; y < bottom; ++y)
                for (int x = left; x < right; ++x) {
                    low = std::min<int>(low, cells.at(x, y));
                    high = std::max<int>(high, cells.at(x, y));
                }
            if (left >= right || top >= bottom) low = 0;
            least[int64_t{by} * cols + bx] = static_cast<int16_t>(low);
            if (high > c.align.tone.highlightStart) c.align.exposureNeed |= kNeedsDark;
            if (low < c.align.tone.shadow) c.align.exposureNeed |= kNeedsBright;
        }
    c.align.blockLeast = std::move(least);
    return Status::ok;
}

Status moveCells(const KmeExpContext& c, uint16_t* cells, HdrShift by) {
    const int cols = c.blocks.blockCols, rows = c.blocks.blockRows;
    const CellStep x(by.dx, c.blocks.blockWidth), y(by.dy, c.blocks.blockHeight);
    const int left = std::abs(x.cells), top = std::abs(y.cells);
    if (top >= rows - 1 - top) return Status::ok;
    const auto before = Buf<uint16_t>::alloc(int64_t{cols} * rows, c.memory);
    if (!before) return Status::noMemory;
    std::copy_n(cells, int64_t{cols} * rows, before.data());
    const int fx = x.first, gx = kCell - fx, fy = y.first, gy = kCell - fy;
    for (int r = top; r < rows - 1 - top; ++r)
        for (int i = left; i < cols - 1 - left; ++i) {
            const uint16_t *const a = before.data() + int64_t{r + y.cells} * cols + i + x.cells, *const b =
                                                                                                     a + cols;
            cells[int64_t{r} * cols + i] =
                static_cast<uint16_t>(((fx * a[0] + gx * a[1]) * fy + (fx * b[0] + gx * b[1]) * gy) >> 10);
        }
    return Status::ok;
}

Status prepareCorrections(KmeExpContext& c, HdrShift darkest, HdrShift brightest) {
    if (!c.blocks.blockGrids) return Status::noMemory;
    const auto bordered = Buf<int16_t>::alloc(c.blocks.gridCells(), c.memory);
    if (!bordered) return Status::noMemory;
    for (Buf<int16_t>* grid :
         {&c.corrections.lumaDeltaGrid, &c.corrections.lumaDeltaRefGrid, &c.corrections.brightLumaGrid,
          &c.corrections.brightUGrid, &c.corrections.brightVGrid})
        TOV_TRY(open(c, *grid));
    for (int plane : {c.exposures.evLargestIndex, 8, 9})
        TOV_TRY(moveCells(c, c.blocks.blockGrid(plane), darkest));
    if (c.exposures.evSmallestIndex != c.exposures.evMiddleIndex)
        TOV_TRY(moveCells(c, c.blocks.blockGrid(c.exposures.evSmallestIndex), brightest));

    addBorder(c, c.blocks.blockGrid(c.exposures.evLargestIndex), c.corrections.lumaDeltaGrid.data());
    addBorder(c, c.blocks.blockGrid(c.exposures.evMiddleIndex), c.corrections.lumaDeltaRefGrid.data());
    std::copy(c.corrections.lumaDeltaRefGrid.begin(), c.corrections.lumaDeltaRefGrid.end(),
              c.corrections.brightLumaGrid.begin());
    for (int plane : {3, 4, 8, 9}) {
        addBorder(c, c.blocks.blockGrid(plane), bordered.data());
        std::copy(bordered.begin(), bordered.end(), c.blocks.blockGrid(plane));
    }
    for (int channel : {0, 1}) {
        KME_UVOverChange(c.blocks.blockGrid(3 + channel), c.blocks.blockGrid(8 + channel),
                         c.blocks.frameGridCols, c.blocks.frameGridRows);
        std::copy_n(c.blocks.blockGrid(8 + channel), c.blocks.gridCells(),
                    (channel ? c.corrections.brightVGrid : c.corrections.brightUGrid).begin());
    }
    return Status::ok;
}

}  // namespace tov

using namespace tov;

int32_t KME_CheckNormalLumImage(PlatMemHandle, KmeExpContext* context, uint32_t* mode) {
    if (!context || !mode) return TOV_INVALID;
    const Status s = findExposureNeed(*context);
    if (s == Status::ok) *mode = static_cast<uint32_t>(context->align.exposureNeed);
    return code(s);
}

int32_t TransformValueBasedGlobalShift(PlatMemHandle, KmeExpContext* context, uint16_t* cells, int32_t dx,
                                       int32_t dy) {
    return context && cells ? code(moveCells(*context, cells, {dx, dy})) : TOV_INVALID;
}

int32_t KME_TransformBlockLum_Low(PlatMemHandle, KmeExpContext* context, int32_t dx, int32_t dy) {
    if (!context || !context->blocks.blockGrids) return TOV_NO_MEMORY;
    Status s = Status::ok;
    for (int plane : {context->exposures.evLargestIndex, 8, 9})
        if (s == Status::ok) s = moveCells(*context, context->blocks.blockGrid(plane), {dx, dy});
    return code(s);
}
int32_t KME_TransformBlockLum_Over(PlatMemHandle, KmeExpContext* context, int32_t dx, int32_t dy) {
    if (!context || !context->blocks.blockGrids) return TOV_NO_MEMORY;
    return code(moveCells(*context, context->blocks.blockGrid(context->exposures.evSmallestIndex), {dx, dy}));
}

int32_t KME_RefineBlockImage(PlatMemHandle, KmeExpContext* context, int32_t dx2, int32_t dy2, int32_t dx3,
                             int32_t dy3) {
    return context ? code(prepareCorrections(*context, {dx2, dy2}, {dx3, dy3})) : TOV_INVALID;
}

int32_t KME_UVOverChange(const uint16_t* a, uint16_t* b, int32_t width, int32_t height) {
    for (int64_t i = 0; i < int64_t{width} * height; ++i) b[i] = static_cast<uint16_t>(b[i] - a[i]);
    return TOV_OK;
}
