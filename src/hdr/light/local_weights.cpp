#include "hdr/light/local_weights.h"

#include <algorithm>

#include "hdr/light/cell_weights.h"
#include "hdr/light/ghost_cells.h"
#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

constexpr int kCells = BlockSlot::kSide;  ///< along a block

bool hasGrids(const KmeExpContext& c) {
    return c.blocks.blockGrids && c.shifts.localDxGrids[1] && c.shifts.localDxGrids[2] &&
           c.shifts.localDyGrids[1] && c.shifts.localDyGrids[2] && c.cells.weightGrids[0] &&
           c.cells.weightGrids[1] && c.cells.weightGrids[2];
}

/// One side of a block: where a frame that has moved covers it.
struct Extent {
    int first = 0, end = kBlock;

    void narrow(int moved, int block, int blocks, int side) {
        if (block == 0) {
            first = std::max(first, moved);
        } else if (block == blocks - 1) {
            end = std::min(end, side - kBlock * (blocks - 1) + moved);
        }
    }
};

Status weighBlock(KmeExpContext& c, const LumaFrames& f, const RoleShifts& whole, int bx, int by,
                  BlockSlot& slot) {
    openBlock(c, kCells, kCells, bx, by, slot);
    const int64_t node = int64_t{by + 1} * c.shifts.localGridCols + bx + 1;
    const Samples& luma = *searchedLuma(f.format);
    Extent x, y;
    for (HdrRole role : {kReference, kDarkest, kBrightest}) {
        if (!f.planes[role]) continue;
        HdrShift moved = whole[role];
        if (role != kReference) {
            moved = {moved.dx + c.shifts.localDxGrids[role][node],
                     moved.dy + c.shifts.localDyGrids[role][node]};
            x.narrow(moved.dx, bx, c.shifts.localGridCols - 2, f.width);
            y.narrow(moved.dy, by, c.shifts.localGridRows - 2, f.height);
        }
        cropLuma(f.of(role), luma, kBlock * bx - moved.dx, kBlock * by - moved.dy, cropOf(slot, role));
    }
    slot.valid = {x.first, y.first, x.end, y.end};
    weighCells(c, kCells, kCells,
               {cropOf(slot, kReference).data,
                cropOf(slot, kDarkest).data,
                f.planes[kBrightest] ? cropOf(slot, kBrightest).data : nullptr,
                kBlock,
                kBlock,
                kBlock,
                {},
                {}},
               slot);
    for (HdrRole role : {kReference, kDarkest, kBrightest})
        placeBlock(slot.weights[role].data(), kCells, kCells, bx, by,
                   c.cells.weightGrids[role].plane(c.blocks.frameGridCols, c.blocks.frameGridRows));
    return Status::ok;
}

/// Blocks that the picture fills only in part, and those beyond it, take the last whole one's offset.
void extendOffsets(int32_t* map, int cols, int rows, bool wholeColumns, bool wholeRows) {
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

/// For a scene that lies in shadow as a whole.
void showBrightestOnly(KmeExpContext& c) {
    for (HdrRole role : {kReference, kDarkest, kBrightest}) {
        setAll(c.shifts.localDxGrids[role], 0);
        setAll(c.shifts.localDyGrids[role], 0);
        setAll(c.cells.weightGrids[role], role == kBrightest ? 255 : 0);
    }
}

class WeightFinisher {
  public:
    WeightFinisher(KmeExpContext& c, const RoleShifts& shifts) : c_(c), shifts_(shifts) {
        for (size_t role = 0; role < 3; ++role)
            maps_[role] = c.cells.weightGrids[role].plane(c.blocks.frameGridCols, c.blocks.frameGridRows);
    }

    Status run() {
        scratch_ = Buf<int16_t>::alloc(c_.blocks.gridCells(), c_.memory);
        if (!scratch_) return Status::noMemory;
        const CellMap scratch = scratch_.plane(c_.blocks.frameGridCols, c_.blocks.frameGridRows);
        for (HdrRole role : {kReference, kDarkest, kBrightest}) cover(role, role);
        dropLonelyMarks(maps_[kDarkest], scratch);
        std::copy(scratch_.begin(), scratch_.end(), maps_[kDarkest].data);
        TOV_TRY(
            settleGhosts(c_, maps_[kReference], maps_[kDarkest], maps_[kBrightest], scratch.as<uint16_t>()));
        if (c_.align.scene.darkReference) cover(kReference, kBrightest);
        for (HdrRole role : {kDarkest, kBrightest}) growMarks(maps_[role], scratch);
        for (CellMap map : maps_)  // marks stay marks
            TOV_TRY(static_cast<Status>(
                ::KME_BoxBlur_Int16(c_.memory, map.data, map.width, map.height, map.width, 2, 0)));
        for (HdrRole role : {kDarkest, kBrightest}) cover(role, role);
        giveEachCellWeight(maps_[kReference], maps_[kDarkest], maps_[kBrightest]);
        return Status::ok;
    }

  private:
    void cover(HdrRole role, HdrRole movedLike) const {
        fillUncovered(maps_[role], shifts_[movedLike], (c_.shifts.localGridCols - 2) * kCells,
                      (c_.shifts.localGridRows - 2) * kCells);
    }
    /// Around a mark the reference takes over.
    void growMarks(CellMap map, CellMap scratch) const {
        spreadLow(map, scratch, 2, kMismatch);
        for (int y = 0; y < map.height; ++y)
            for (int x = 0; x < map.width; ++x) {
                int16_t& v = map.at(x, y);
                const bool lost = v >= 1 && scratch.at(x, y) < 0;
                if (lost) maps_[kReference].at(x, y) = 256;
                v = lost ? int16_t{0} : scratch.at(x, y);
            }
    }

    KmeExpContext& c_;
    const RoleShifts& shifts_;
    std::array<CellMap, 3> maps_;
    Buf<int16_t> scratch_;
};

RoleShifts shiftsFrom(const int32_t* s) {
    RoleShifts shifts{};
    shifts[kDarkest] = {s[0], s[1]};
    shifts[kBrightest] = {s[2], s[3]};
    return shifts;
}

int32_t weighHalf(KmeExpContext* c, const __tag_PXFR_OFFSCREEN* frames, int count, const int32_t* shifts,
                  BlockHalf half) {
    if (!c || !shifts) return TOV_INVALID;
    LumaFrames f;
    const Status s = lumaFrames(*c, frames, count, f);
    if (s != Status::ok) return s == Status::unsupported ? TOV_OK : code(s);
    return code(weighBlocks(*c, f, shiftsFrom(shifts), half));
}

}  // namespace

Status weighBlocks(KmeExpContext& c, const LumaFrames& f, const RoleShifts& shifts, BlockHalf half) {
    const bool lower = half == BlockHalf::lower;
    BlockSlot& slot = c.align.slots[lower ? 1 : 0];
    if (!hasGrids(c) || !slot.crops) return Status::noMemory;
    const int cols = c.shifts.localGridCols - 2, rows = c.shifts.localGridRows - 2;
    for (int by = lower ? rows / 2 : 0; by < (lower ? rows : rows / 2); ++by)
        for (int bx = 0; bx < cols; ++bx) TOV_TRY(weighBlock(c, f, shifts, bx, by, slot));
    return Status::ok;
}

Status finishWeights(KmeExpContext& c, const RoleShifts& shifts) {
    for (BlockSlot& slot : c.align.slots) slot.crops = {};
    if (!hasGrids(c)) return Status::noMemory;
    TOV_TRY(WeightFinisher(c, shifts).run());
    if (c.outcome.fallbackCode == kCantMerge) {
        setAll(c.cells.weightGrids[kReference], 255);
        setAll(c.cells.weightGrids[kDarkest], 0);
        setAll(c.cells.weightGrids[kBrightest], 0);
    }
    if (c.align.scene.shadowPoint == 16) showBrightestOnly(c);
    return Status::ok;
}

}  // namespace tov

using namespace tov;

int32_t KME_AlignmentByRef_Local1(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN* frames,
                                  int32_t frameCount, const int32_t* globalOffsets, KmeProgressCallback,
                                  void*) {
    return weighHalf(context, frames, frameCount, globalOffsets, BlockHalf::upper);
}
int32_t KME_AlignmentByRef_Local2(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN* frames,
                                  int32_t frameCount, const int32_t* globalOffsets, KmeProgressCallback,
                                  void*) {
    return weighHalf(context, frames, frameCount, globalOffsets, BlockHalf::lower);
}

int32_t KME_AlignmentByRef_Local_Post(PlatMemHandle, KmeExpContext* context,
                                      const __tag_PXFR_OFFSCREEN* frames, int32_t frameCount,
                                      const int32_t* globalOffsets, KmeProgressCallback, void*) {
    if (!context || !globalOffsets) return TOV_INVALID;
    LumaFrames f;
    const Status s = lumaFrames(*context, frames, frameCount, f);
    if (s != Status::ok) return s == Status::unsupported ? TOV_OK : code(s);
    if (!hasGrids(*context)) return TOV_NO_MEMORY;
    for (HdrRole role : {kDarkest, kBrightest})
        for (const Buf<int32_t>* grid :
             {&context->shifts.localDxGrids[role], &context->shifts.localDyGrids[role]})
            extendOffsets(grid->data(), context->shifts.localGridCols, context->shifts.localGridRows,
                          f.width % kBlock == 0, f.height % kBlock == 0);
    return code(finishWeights(*context, shiftsFrom(globalOffsets)));
}
