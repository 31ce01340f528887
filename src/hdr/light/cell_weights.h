// Compares a block of the frames cell by cell: how much of each frame the merge takes there, or that a frame
// shows something else.
#pragma once

#include "hdr/many/context.h"

namespace tov {

/// Luma of the same block in all frames, rows `pitch` bytes apart. `brightest` may be null. Shifts are those
/// that the frames still have.
struct BlockFrames {
    const uint8_t *reference, *darkest, *brightest;
    int width, height, pitch;
    HdrShift darkestBy, brightestBy;
};

/// Takes the means of a block's cells into the slot. Returns whether highlights matter in it.
bool openBlock(const KmeExpContext& context, int cellsX, int cellsY, int blockX, int blockY, BlockSlot& slot);

/// Sets the slot's weights for `cellsX` x `cellsY` cells, 64 at most.
void weighCells(const KmeExpContext& context, int cellsX, int cellsY, const BlockFrames& frames,
                BlockSlot& slot);

}  // namespace tov
