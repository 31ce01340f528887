// The verdicts of the ghost stage: first on regions of cells, then for each pixel.
#pragma once

#include "hdr/ghosts/evidence.h"
#include "hdr/ghosts/weights.h"

namespace tov {

inline constexpr int kNoDark = 1, kNoBright = 2;  ///< bits of `twoFrameMarker`

/// The verdicts on cells.
struct GhostMaps {
    Mask ghost, darkUse, brightGhost, brightUse;  ///< a run's `ghostGrids`
    Mask sure;                                    ///< ghosts beyond doubt

    GhostMaps(const ShotBlockWeights& cells, const ShotBlocks& blocks, Mask beyondDoubt) : sure(beyondDoubt) {
        Mask* const masks[] = {&ghost, &darkUse, &brightGhost, &brightUse};
        for (size_t i = 0; i < 4; ++i)
            *masks[i] = cells.ghostGrids[i].plane(blocks.frameGridCols, blocks.frameGridRows);
    }
};

/// Tells regions that differ because something moved from those that differ because one frame lost what the
/// other one shows.
Status GetHardMask(const GhostShot& shot, GhostCells& cells, GhostMaps& maps, ShotGhosts& ghosts);

/// Brings the verdicts down to pixels, along edges of the picture: `deghostPlanes`, `ghostMasks`,
/// `deghostExtraPlane` and the weights of all frames. A darkest frame that does harm is noted in
/// `twoFrameMarker`.
Status BuildFullResGhostMasks(const GhostShot& shot, GhostPixels& pixels, GhostMaps& maps,
                              ShotGhosts& ghosts);

/// Leaves one verdict on each cell. `unusable` is `twoFrameMarker`.
void settleMaps(int unusable, ConstMask darkDetail, GhostMaps& maps);

}  // namespace tov
