/*
 * Works on grids with one mean per cell: it finds which exposures a scene needs, shifts the other
 * frames' grids onto the reference and derives the correction grids. In prepareCorrections,
 * moveCells shifts the compact grids, addBorder widens them, and the bordered chroma goes back
 * into the same block grids, where the darkest frame's becomes a difference. As grids change in
 * place, a second pass over the same ones would shift them twice. The exported functions run these
 * steps on a context.
 */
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
        // With cells of 32, a shift of 10 gives cells = -1 and first = 10: 10 parts of the
        // previous cell and 22 of this one. A shift of -10 gives 0 and 22, so the rest comes from
        // the next cell. A shift of 0 gives 0 and 32, which changes nothing.
        cells = -shift / cell - (shift > 0 && shift % cell ? 1 : 0);
        first = cell + shift + cells * cell;
    }
    int cells, first;
};

/// Into a grid with a border of one cell, which repeats the nearest.
void addBorder(const ShotBlocks& blocks, const uint16_t* cells, int16_t* bordered) {
    // The cast keeps the bits, so means up to 32767 come through unchanged.
    KME_ExtendSize_Int16(reinterpret_cast<const int16_t*>(cells), bordered, blocks.blockCols,
                         blocks.blockRows);
}

}  // namespace

Status findExposureNeed(const ShotBlocks& blocks, int reference, const ShotShifts& shifts,
                        AlignState& align) {
    constexpr int kStride = 16, kBorder = 1;  // cells
    // The offset grid has two nodes more each way than there are blocks. Fewer than three nodes
    // give no blocks instead of a negative count.
    const int cols = std::max(shifts.localGridCols - 2, 0), rows = std::max(shifts.localGridRows - 2, 0);
    auto least = Buf<int16_t>::zeroed(int64_t{cols} * rows);
    if (!least || !blocks.blockGrids) return Status::noMemory;
    const Plane<const uint16_t> cells{blocks.blockGrid(reference), blocks.blockCols, blocks.blockRows,
                                      blocks.blockCols * 2};
    align.exposureNeed = 0;
    for (int by = 0; by < rows; ++by)
        for (int bx = 0; bx < cols; ++bx) {
            // Only the inner 14 x 14 of a block's 16 x 16 cells count. For bx = 1, left is 17 and
            // right 31, so columns 17 to 30 are read, fewer at the edge of the grid.
            const int left = bx * kStride + kBorder, top = by * kStride + kBorder;
            const int right = std::min(left + kStride - 2 * kBorder, cells.width),
                      bottom = std::min(top + kStride - 2 * kBorder, cells.height);
            int low = 255, high = 0;
            for (int y = top; y < bottom; ++y)
                for (int x = left; x < right; ++x) {
                    low = std::min<int>(low, cells.at(x, y));
                    high = std::max<int>(high, cells.at(x, y));
                }
            // A block with no cells at all would keep the starting 255 and pass for white; it
            // counts as black instead.
            if (left >= right || top >= bottom) low = 0;
            least[int64_t{by} * cols + bx] = static_cast<int16_t>(low);
            // A single block is enough to ask for a frame, and both flags can be set together.
            if (high > align.tone.highlightStart) align.exposureNeed |= kNeedsDark;
            if (low < align.tone.shadow) align.exposureNeed |= kNeedsBright;
        }
    align.blockLeast = std::move(least);
    return Status::ok;
}

Status moveCells(const ShotBlocks& blocks, HdrShift by, uint16_t* cells) {
    const int cols = blocks.blockCols, rows = blocks.blockRows;
    const CellStep x(by.dx, blocks.blockWidth), y(by.dy, blocks.blockHeight);
    const int left = std::abs(x.cells), top = std::abs(y.cells);
    // A shift that leaves no row to fill keeps the grid as it is. With 10 rows, top = 4 still
    // fills row 4, while top = 5 returns here.
    if (top >= rows - 1 - top) return Status::ok;
    const auto before = Buf<uint16_t>::alloc(int64_t{cols} * rows);
    if (!before) return Status::noMemory;
    // Without the copy, later cells would be mixed from neighbours that have already been moved.
    std::copy_n(cells, int64_t{cols} * rows, before.data());
    // Each pair of weights adds up to kCell, while CellStep divides by the block's own size; both
    // have to be 32 for the mix to be right.
    const int fx = x.first, gx = kCell - fx, fy = y.first, gy = kCell - fy;
    // The margins keep all four reads inside: the last row, rows - 2 - top, moved by at most top
    // and one more for b, ends at rows - 1.
    for (int r = top; r < rows - 1 - top; ++r)
        for (int i = left; i < cols - 1 - left; ++i) {
            const uint16_t *const a = before.data() + int64_t{r + y.cells} * cols + i + x.cells, *const b =
                                                                                                     a + cols;
            // The weights add up to 32 * 32 = 1024, hence the shift by 10. With dx = 10, dy = 0
            // and neighbours 100 and 132, it is (1000 + 2904) * 32 >> 10 = 122.
            cells[int64_t{r} * cols + i] =
                static_cast<uint16_t>(((fx * a[0] + gx * a[1]) * fy + (fx * b[0] + gx * b[1]) * gy) >> 10);
        }
    return Status::ok;
}

Status prepareCorrections(const ShotExposures& exposures, HdrShift darkest, HdrShift brightest,
                          ShotBlocks& blocks, ShotCorrections& corrections) {
    if (!blocks.blockGrids) return Status::noMemory;
    const auto bordered = Buf<int16_t>::alloc(blocks.gridCells());
    if (!bordered) return Status::noMemory;
    for (Buf<int16_t>* grid :
         {&corrections.lumaDeltaGrid, &corrections.lumaDeltaRefGrid, &corrections.brightLumaGrid,
          &corrections.brightUGrid, &corrections.brightVGrid}) {
        // Grids from an earlier call are used again; only missing ones are allocated.
        if (!*grid) *grid = Buf<int16_t>::zeroed(blocks.gridCells());
        if (!*grid) return Status::noMemory;
    }
    const int dark = exposures.evLargestIndex, reference = exposures.evMiddleIndex,
              bright = exposures.evSmallestIndex;
    // Luma grids are chosen by the index of their frame, chroma grids by fixed indices into the
    // same set. They have to move before borders are added, since moveCells takes rows to be
    // blockCols long.
    for (int plane : {dark, kDarkestU, kDarkestV})
        TOV_TRY(moveCells(blocks, darkest, blocks.blockGrid(plane)));
    // When the reference is itself the brightest frame, its grid must stay where it is, as the
    // others are moved onto it.
    if (bright != reference) TOV_TRY(moveCells(blocks, brightest, blocks.blockGrid(bright)));

    addBorder(blocks, blocks.blockGrid(dark), corrections.lumaDeltaGrid.data());
    addBorder(blocks, blocks.blockGrid(reference), corrections.lumaDeltaRefGrid.data());
    std::copy(corrections.lumaDeltaRefGrid.begin(), corrections.lumaDeltaRefGrid.end(),
              corrections.brightLumaGrid.begin());
    // The bordered grid is written back over its compact source, so it is built in a scratch
    // buffer first. From here on these planes have frameGridCols x frameGridRows cells.
    for (int plane : {kReferenceU, kReferenceV, kDarkestU, kDarkestV}) {
        addBorder(blocks, blocks.blockGrid(plane), bordered.data());
        std::copy(bordered.begin(), bordered.end(), blocks.blockGrid(plane));
    }
    for (int channel : {0, 1}) {
        KME_UVOverChange(blocks.blockGrid(kReferenceU + channel), blocks.blockGrid(kDarkestU + channel),
                         blocks.frameGridCols, blocks.frameGridRows);
        std::copy_n(blocks.blockGrid(kDarkestU + channel), blocks.gridCells(),
                    (channel ? corrections.brightVGrid : corrections.brightUGrid).begin());
    }
    return Status::ok;
}

}  // namespace tov

using namespace tov;

int32_t KME_CheckNormalLumImage(PlatMemHandle, KmeExpContext* context, uint32_t* mode) {
    if (!context || !mode) return TOV_INVALID;
    const WorkMemory callers(context->memory);
    const Status s =
        findExposureNeed(context->blocks, context->exposures.evMiddleIndex, context->shifts, context->align);
    // On failure the caller's mode stays as it was, so the status has to be checked first.
    if (s == Status::ok) *mode = static_cast<uint32_t>(context->align.exposureNeed);
    return code(s);
}

// Expects a compact grid of blockCols x blockRows, without the border that prepareCorrections
// adds.
int32_t TransformValueBasedGlobalShift(PlatMemHandle, KmeExpContext* context, uint16_t* cells, int32_t dx,
                                       int32_t dy) {
    if (!context || !cells) return TOV_INVALID;
    const WorkMemory callers(context->memory);
    return code(moveCells(context->blocks, {dx, dy}, cells));
}

int32_t KME_TransformBlockLum_Low(PlatMemHandle, KmeExpContext* context, int32_t dx, int32_t dy) {
    if (!context || !context->blocks.blockGrids) return TOV_NO_MEMORY;
    const WorkMemory callers(context->memory);
    const ShotBlocks& blocks = context->blocks;
    Status s = Status::ok;
    // Stops moving at the first failure, but planes before it stay moved.
    for (int plane : {context->exposures.evLargestIndex, kDarkestU, kDarkestV})
        if (s == Status::ok) s = moveCells(blocks, {dx, dy}, blocks.blockGrid(plane));
    return code(s);
}
// Moves the grid even when the brightest frame is the reference, which prepareCorrections leaves
// out.
int32_t KME_TransformBlockLum_Over(PlatMemHandle, KmeExpContext* context, int32_t dx, int32_t dy) {
    if (!context || !context->blocks.blockGrids) return TOV_NO_MEMORY;
    const WorkMemory callers(context->memory);
    const ShotBlocks& blocks = context->blocks;
    return code(moveCells(blocks, {dx, dy}, blocks.blockGrid(context->exposures.evSmallestIndex)));
}

// dx2 and dy2 are the shift of the darkest frame, dx3 and dy3 that of the brightest.
int32_t KME_RefineBlockImage(PlatMemHandle, KmeExpContext* context, int32_t dx2, int32_t dy2, int32_t dx3,
                             int32_t dy3) {
    if (!context) return TOV_INVALID;
    const WorkMemory callers(context->memory);
    return code(prepareCorrections(context->exposures, {dx2, dy2}, {dx3, dy3}, context->blocks,
                                   context->corrections));
}

int32_t KME_UVOverChange(const uint16_t* a, uint16_t* b, int32_t width, int32_t height) {
    // The difference wraps in 16 bits and has its sign only when read as int16_t: b = 120 and a =
    // 125 give 65531, which is -5.
    for (int64_t i = 0; i < int64_t{width} * height; ++i) b[i] = static_cast<uint16_t>(b[i] - a[i]);
    return TOV_OK;
}
