// Compares a block of the frames cell by cell: how much of each frame the merge takes there, or that a frame
// shows something else.
#pragma once

#include "hdr/shot/context.h"

namespace tov {

/// Luma of the same block in all frames, rows `pitch` bytes apart. `brightest` may be null. Shifts are those
/// that the frames still have.
struct BlockFrames {
    const uint8_t *reference, *darkest, *brightest;
    int width, height, pitch;
    HdrShift darkestBy, brightestBy;
};

/// The cells of a block.
struct CellGrid {
    int cols, rows;
    int count() const { return cols * rows; }
    bool fits() const { return cols > 0 && rows > 0 && int64_t{cols} * rows <= BlockSlot::kCells; }
};

/// What a whole shot's cells are like, 32 x 32 pixels each.
struct CellMeans {
    const ShotBlocks& blocks;
    const ShotExposures& exposures;
    const ShotCorrections& corrections;
};
/// Takes over those of block (blockX, blockY).
void openBlock(const CellMeans& means, CellGrid grid, int blockX, int blockY, BlockSlot& slot);

/// At which levels of the reference the frames take turns, and what their own are in it.
struct CellLevels {
    const ToneThresholds& tone;
    const std::array<std::array<uint8_t, 256>, 3>& toReference;  ///< by role

    static CellLevels of(const AlignState& align) { return {align.tone, align.toReference}; }
};
/// Sets the slot's weights. Of two frames, luma alone decides.
void weighCells(int frameCount, const CellLevels& levels, CellGrid grid, const BlockFrames& frames,
                BlockSlot& slot);

}  // namespace tov
