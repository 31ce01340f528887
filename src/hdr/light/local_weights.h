// Second look at three exposures: which frame each cell of the picture comes from. Two threads may share the
// first part, one for the upper half of the blocks and one for the lower.
#pragma once

#include "hdr/motion/global_shift.h"

namespace tov {

enum class BlockHalf { upper, lower };

/// Compares the blocks, moved as a whole by `shifts` and each by its own rest, and sets the grids of weights.
Status weighBlocks(KmeExpContext& context, const LumaFrames& frames, const RoleShifts& shifts,
                   BlockHalf half);

/// Settles the marks in them, covers what the moved frames don't show, and smooths. A failure leaves the
/// weights unfinished.
Status finishWeights(KmeExpContext& context, const RoleShifts& shifts);

}  // namespace tov
