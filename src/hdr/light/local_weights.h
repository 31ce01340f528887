// Second look at three exposures: which frame each cell of the picture comes from. Two threads may share the
// first part, one for the upper half of the blocks and one for the lower.
#pragma once

#include "hdr/light/cell_weights.h"
#include "hdr/light/ghost_cells.h"
#include "hdr/motion/global_shift.h"

namespace tov {

enum class BlockHalf { upper, lower };

/// What tells how well the frames show each block.
struct BlockSources {
    CellMeans means;
    CellLevels levels;
    const ShotShifts& shifts;  ///< what single blocks have moved beyond the whole
    int frameCount;

    explicit BlockSources(const KmeExpContext& c)
        : means{c.blocks, c.exposures, c.corrections},
          levels(CellLevels::of(c.align)),
          shifts(c.shifts),
          frameCount(c.frames.frameCount) {}
    /// False when an earlier step hasn't made them.
    bool areReady() const;
};

/// Compares the blocks of a half, moved as a whole by `moved`, and sets the grids of weights. Both halves may
/// be worked on side by side, with a slot for each.
Status compareBlocks(const BlockSources& sources, const LumaFrames& frames, const RoleShifts& moved,
                     BlockHalf half, BlockSlot& slot, ShotBlockWeights& weights);

/// The same for frames of the context. Layouts that can't be searched stay without weights.
Status weighHalf(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* frames, int count, const RoleShifts& moved,
                 BlockHalf half);

/// The grids of weights by role, and how many of their cells a frame can cover.
struct WeightMaps {
    std::array<CellMap, 3> byRole;
    int coveredCols, coveredRows;
};

/// Settles the marks in them, covers what the moved frames don't show, and smooths. A failure leaves the
/// weights unfinished.
Status finishWeights(const GhostScene& scene, const RoleShifts& moved, const WeightMaps& maps,
                     ShotOutcome& outcome);

/// The same for all grids of the context, once both halves have been weighed.
Status settleWeights(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* frames, int count,
                     const RoleShifts& moved);

}  // namespace tov
