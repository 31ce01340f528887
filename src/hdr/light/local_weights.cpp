/*
 * Weighs the frames of a shot against each other block by block, then turns the raw grids into
 * final weights. weighHalf crops the blocks of its half at their shifts and writes cell weights
 * into the context's grids. Once both halves are done, settleWeights extends the offsets, resolves
 * the marks through finishWeights and may let one frame take the whole picture. The steps meet in
 * the context: its grids of weights and offsets, and the slots with the crops, which settleWeights
 * gives back.
 */
#include "hdr/light/local_weights.h"

#include <algorithm>

#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

constexpr int kCells = BlockSlot::kSide;  ///< along a block

bool areThere(const ShotBlockWeights& weights) {
    return weights.weightGrids[0] && weights.weightGrids[1] && weights.weightGrids[2];
}

/// One side of a block: where a frame that has moved covers it.
struct Extent {
    int first = 0, end = kHdrWarpCell;

    // Only blocks at the edge of the picture can lose cover. A frame moved by 5 covers the first
    // block from 5 on; moved by -5 in a picture 1000 wide whose last block starts at 960, it
    // covers that block up to 35. Repeated calls keep the tightest range, so the result holds for
    // both moved frames.
    void narrow(int moved, int block, int blocks, int side) {
        if (block == 0) {
            first = std::max(first, moved);
        } else if (block == blocks - 1) {
            end = std::min(end, side - kHdrWarpCell * (blocks - 1) + moved);
        }
    }
};

/// `moved` is the whole frames' shift.
void weighBlock(const BlockSources& from, const LumaFrames& f, const RoleShifts& moved, int bx, int by,
                BlockSlot& slot) {
    constexpr CellGrid kGrid{kCells, kCells};
    const ShotShifts& shifts = from.shifts;
    openBlock(from.means, kGrid, bx, by, slot);
    // The offset grids have a border of one node on each side: with 10 columns, block (0, 0) is
    // node 11.
    const int64_t node = int64_t{by + 1} * shifts.localGridCols + bx + 1;
    const Samples& luma = *searchedLuma(f.format);
    Extent x, y;
    for (HdrRole role : {kReference, kDarkest, kBrightest}) {
        if (!f.planes[role]) continue;
        HdrShift own = moved[role];
        // The reference has no local offsets here and doesn't narrow the cover.
        if (role != kReference) {
            own = {own.dx + shifts.localDxGrids[role][node], own.dy + shifts.localDyGrids[role][node]};
            x.narrow(own.dx, bx, shifts.localGridCols - 2, f.width);
            y.narrow(own.dy, by, shifts.localGridRows - 2, f.height);
        }
        cropLuma(f.of(role), luma, kHdrWarpCell * bx - own.dx, kHdrWarpCell * by - own.dy,
                 cropOf(slot, role));
    }
    slot.valid = {x.first, y.first, x.end, y.end};
    weighCells(from.frameCount, from.levels, kGrid,
               {cropOf(slot, kReference).data,
                cropOf(slot, kDarkest).data,
                f.planes[kBrightest] ? cropOf(slot, kBrightest).data : nullptr,
                kHdrWarpCell,
                kHdrWarpCell,
                kHdrWarpCell,
                {},
                {}},
               slot);
}

/// Blocks that the picture fills only in part, and those beyond it, take the last whole one's offset.
void extendOffsets(int32_t* map, int cols, int rows, bool wholeColumns, bool wholeRows) {
    // With 6 columns, a picture that ends inside its fourth block gives node 4 the offset of node
    // 3, and then the border, node 5, that of node 4. A single block across has no whole neighbour
    // and keeps its own. Rows are copied as a whole afterwards, which fills the corners too.
    for (int y = 1; y < rows - 1; ++y) {
        int32_t* const row = map + int64_t{y} * cols;
        row[0] = row[1];
        if (!wholeColumns && cols > 3) row[cols - 2] = row[cols - 3];
        row[cols - 1] = row[cols - 2];
    }
    const auto copyRow = [&](int from, int to) {
        std::copy_n(map + int64_t{from} * cols, cols, map + int64_t{to} * cols);
    };
    copyRow(1, 0);
    if (!wholeRows && rows > 3) copyRow(rows - 3, rows - 2);
    copyRow(rows - 2, rows - 1);
}

template <class T>
void setAll(const Buf<T>& b, int value) {
    std::fill(b.begin(), b.end(), static_cast<T>(value));
}

void showOnly(HdrRole shown, const ShotBlockWeights& weights) {
    for (HdrRole role : {kReference, kDarkest, kBrightest})
        setAll(weights.weightGrids[role], role == shown ? 255 : 0);
}

/// Around a mark the reference takes over.
void growMarks(CellMap map, CellMap reference, CellMap scratch) {
    spreadLow(map, scratch, 2, kMismatch);
    for (int y = 0; y < map.height; ++y)
        for (int x = 0; x < map.width; ++x) {
            int16_t& v = map.at(x, y);
            // A cell that had weight hands it to the reference and becomes 0; every other cell
            // takes the spread value. The test needs the old map beside the new one, hence
            // scratch.
            const bool lost = v >= 1 && scratch.at(x, y) < 0;
            if (lost) reference.at(x, y) = 256;
            v = lost ? int16_t{0} : scratch.at(x, y);
        }
}

// s holds dx and dy of the darkest frame, then of the brightest; the reference stays at zero.
RoleShifts shiftsFrom(const int32_t* s) {
    RoleShifts shifts{};
    shifts[kDarkest] = {s[0], s[1]};
    shifts[kBrightest] = {s[2], s[3]};
    return shifts;
}

}  // namespace

Status weighHalf(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* frames, int count, const RoleShifts& moved,
                 BlockHalf half) {
    LumaFrames f;
    const Status s = lumaFrames(c.exposures, frames, count, f);
    if (s != Status::ok) return s == Status::unsupported ? Status::ok : s;
    return compareBlocks(BlockSources(c), f, moved, half, c.align.slots[half == BlockHalf::lower ? 1 : 0],
                         c.cells);
}

bool BlockSources::areReady() const {
    return means.blocks.blockGrids && shifts.localDxGrids[kDarkest] && shifts.localDxGrids[kBrightest] &&
           shifts.localDyGrids[kDarkest] && shifts.localDyGrids[kBrightest];
}

Status compareBlocks(const BlockSources& sources, const LumaFrames& f, const RoleShifts& moved,
                     BlockHalf half, BlockSlot& slot, ShotBlockWeights& weights) {
    // settleWeights empties slot.crops, so a half that is weighed after it ends here unless the
    // slots are made anew.
    if (!sources.areReady() || !areThere(weights) || !slot.crops) return Status::noMemory;
    const ShotBlocks& blocks = sources.means.blocks;
    const int cols = sources.shifts.localGridCols - 2, rows = sources.shifts.localGridRows - 2;
    const bool lower = half == BlockHalf::lower;
    // With 7 rows of blocks the upper half is 0 to 2 and the lower 3 to 6; a single row falls to
    // the lower half. No block belongs to both, so the halves write different cells.
    for (int by = lower ? rows / 2 : 0; by < (lower ? rows : rows / 2); ++by)
        for (int bx = 0; bx < cols; ++bx) {
            weighBlock(sources, f, moved, bx, by, slot);
            for (HdrRole role : {kReference, kDarkest, kBrightest})
                placeBlock(slot.weights[role].data(), kCells, kCells, bx, by,
                           weights.weightGrids[role].plane(blocks.frameGridCols, blocks.frameGridRows));
        }
    return Status::ok;
}

// Marks are settled before they grow, and grown before the blur. The reference's map serves along
// the way but is overwritten at the end with what is left of 256: weights of 100 and 60 in the
// others leave it 96, while 200 and 120 leave 0, not -64.
Status finishWeights(const GhostScene& scene, const RoleShifts& moved, const WeightMaps& maps,
                     ShotOutcome& outcome) {
    const auto& [reference, darkest, brightest] = maps.byRole;
    const auto memory = Buf<int16_t>::alloc(int64_t{reference.width} * reference.height);
    if (!memory) return Status::noMemory;
    const CellMap scratch = memory.plane(reference.width, reference.height);
    const auto cover = [&](HdrRole role, HdrRole movedLike) {
        fillUncovered(maps.byRole[role], moved[movedLike], maps.coveredCols, maps.coveredRows);
    };
    for (HdrRole role : {kReference, kDarkest, kBrightest}) cover(role, role);
    dropLonelyMarks(darkest, scratch);
    // One copy moves the whole map, so darkest must match the reference in size and have no gaps
    // between its rows. Afterwards scratch is free again and serves for the labels.
    std::copy(memory.begin(), memory.end(), darkest.data);
    TOV_TRY(settleGhosts(scene, reference, darkest, brightest, scratch.as<uint16_t>(), outcome));
    // With a dark reference, its map is also filled where the brightest frame's shift leaves cells
    // uncovered.
    if (scene.light.darkReference) cover(kReference, kBrightest);
    for (CellMap map : {darkest, brightest}) growMarks(map, reference, scratch);
    for (CellMap map : maps.byRole)  // marks stay marks
        TOV_TRY(static_cast<Status>(
            ::KME_BoxBlur_Int16(WorkMemory::current(), map.data, map.width, map.height, map.width, 2, 0)));
    // The blur has mixed cells across the edge of the covered area, so the uncovered ones are
    // filled once more.
    for (HdrRole role : {kDarkest, kBrightest}) cover(role, role);
    giveEachCellWeight(reference, darkest, brightest);
    // The reference gets what the others leave, also near the border and where one of them fills a cell. Each
    // frame's colours are as strong as its light: a sudden share of them shows as an edge.
    for (int y = 0; y < reference.height; ++y)
        for (int x = 0; x < reference.width; ++x)
            reference.at(x, y) =
                static_cast<int16_t>(std::max(256 - darkest.at(x, y) - brightest.at(x, y), 0));
    return Status::ok;
}

Status settleWeights(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* frames, int count,
                     const RoleShifts& moved) {
    LumaFrames f;
    const Status s = lumaFrames(c.exposures, frames, count, f);
    if (s != Status::ok) return s == Status::unsupported ? Status::ok : s;
    if (!BlockSources(c).areReady() || !areThere(c.cells)) return Status::noMemory;
    // Weighing is over, so the crops can go before finishWeights allocates its scratch map.
    for (BlockSlot& slot : c.align.slots) slot.crops = {};
    const int cols = c.shifts.localGridCols, rows = c.shifts.localGridRows;
    // The weights were made with the offsets as they stood; whatever reads the grids later finds
    // them filled up to the border.
    for (HdrRole role : {kDarkest, kBrightest})
        for (const Buf<int32_t>* grid : {&c.shifts.localDxGrids[role], &c.shifts.localDyGrids[role]})
            extendOffsets(grid->data(), cols, rows, f.width % kHdrWarpCell == 0,
                          f.height % kHdrWarpCell == 0);

    WeightMaps maps{{}, (cols - 2) * kCells, (rows - 2) * kCells};
    for (size_t role = 0; role < 3; ++role)
        maps.byRole[role] = c.cells.weightGrids[role].plane(c.blocks.frameGridCols, c.blocks.frameGridRows);
    TOV_TRY(
        finishWeights({c.blocks, c.exposures.evMiddleIndex, c.corrections, c.align}, moved, maps, c.outcome));
    // Both choices overwrite all cells. The one for shadow comes last and so wins if both hold; it
    // also clears the local offsets.
    if (c.outcome.fallbackCode == kCantMerge) showOnly(kReference, c.cells);
    if (c.align.scene.shadowPoint == 16) {  // the scene lies in shadow as a whole
        showOnly(kBrightest, c.cells);
        for (auto* grids : {&c.shifts.localDxGrids, &c.shifts.localDyGrids})
            for (const Buf<int32_t>& grid : *grids) setAll(grid, 0);
    }
    return Status::ok;
}

}  // namespace tov

using namespace tov;

int32_t KME_AlignmentByRef_Local1(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN* frames,
                                  int32_t frameCount, const int32_t* globalOffsets, KmeProgressCallback,
                                  void*) {
    if (!context || !globalOffsets) return TOV_INVALID;
    return code(weighHalf(*context, frames, frameCount, shiftsFrom(globalOffsets), BlockHalf::upper));
}
int32_t KME_AlignmentByRef_Local2(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN* frames,
                                  int32_t frameCount, const int32_t* globalOffsets, KmeProgressCallback,
                                  void*) {
    if (!context || !globalOffsets) return TOV_INVALID;
    return code(weighHalf(*context, frames, frameCount, shiftsFrom(globalOffsets), BlockHalf::lower));
}

int32_t KME_AlignmentByRef_Local_Post(PlatMemHandle, KmeExpContext* context,
                                      const __tag_PXFR_OFFSCREEN* frames, int32_t frameCount,
                                      const int32_t* globalOffsets, KmeProgressCallback, void*) {
    if (!context || !globalOffsets) return TOV_INVALID;
    // Has to stay in scope for the call: the blur in finishWeights takes its memory from
    // WorkMemory::current().
    const WorkMemory callers(context->memory);
    return code(settleWeights(*context, frames, frameCount, shiftsFrom(globalOffsets)));
}
