// What the ghost stage knows about each cell and pixel before it judges whole regions.
#pragma once

#include "hdr/ghosts/cells.h"
#include "hdr/many/context.h"

namespace tov {

/// Levels of brightness and colourfulness, a cell's mean, in a frame that repeats the outer ones.
using CellLevels = Plane<const int16_t>;

struct GhostCells {
    CellLevels dark, reference, bright;
    Mask darkDiff, brightDiff;      ///< the frame differs from the reference
    Mask darkDetail, brightDetail;  ///< the frame shows more than the reference
    Mask refSat;                    ///< only the reference is white
    Mask darkBlack, brightSat;      ///< the frame shows nothing
    MaskSet memory;

    /// Everything clear. Gives the context's grids of the frames' levels their frame, which later stages
    /// expect: once for a shot.
    Status create(KmeExpContext& context);
};

/// At reduced size.
struct GhostPixels {
    Mask darkDiff, brightDiff;  ///< differences that leave no doubt
    Mask darkBlack, brightSat;  ///< the frame shows nothing
    MaskSet memory;

    Status create(const KmeExpContext& context);
};

/// Fills the masks of cells, and the differences of pixels. Sets `deghostLumaLevel`, the level of the
/// reference between shadows and the rest, and what measureDifferences() keeps. Returns in `darkLimit` the
/// level of the darkest frame above which the reference is bright.
Status ClassifyGhostBlocks(KmeExpContext& context, GhostCells& cells, GhostPixels& pixels, int& darkLimit);

}  // namespace tov
