// The means of the frames' cells of 32 x 32 pixels, moved to where the reference shows the same.
#pragma once

#include "hdr/shot/context.h"

namespace tov {

/// Which frames the scene needs besides the reference, as ExposureNeed, and the darkest cell of each of the
/// reference's blocks. Needs the thresholds between exposures.
Status findExposureNeed(const ShotBlocks& blocks, int reference, const ShotShifts& shifts, AlignState& align);

/// Moves a grid of cells, rows without gaps, by pixels. What comes in from outside keeps its values.
Status moveCells(const ShotBlocks& blocks, HdrShift by, uint16_t* cells);

/// Moves the grids of the others, and sets the grids of corrections from them: luma of the darkest frame and
/// of the reference, and how far the darkest one's colours are off. Colours have to be measured anew before
/// it can be done again.
Status prepareCorrections(const ShotExposures& exposures, HdrShift darkest, HdrShift brightest,
                          ShotBlocks& blocks, ShotCorrections& corrections);

}  // namespace tov
