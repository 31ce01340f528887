// The verdicts of the ghost stage: first on regions of cells, then for each pixel.
#pragma once

#include "hdr/ghosts/evidence.h"

namespace tov {

/// The context's `ghostGrids`.
struct GhostMaps {
    Mask ghost, darkUse, brightGhost, brightUse;

    explicit GhostMaps(const KmeExpContext& c)
        : ghost(at(c, 0)), darkUse(at(c, 1)), brightGhost(at(c, 2)), brightUse(at(c, 3)) {}

  private:
    static Mask at(const KmeExpContext& c, size_t i) {
        return c.cells.ghostGrids[i].plane(c.blocks.frameGridCols, c.blocks.frameGridRows);
    }
};

/// Tells regions that differ because something moved from those that differ because one frame lost what the
/// other one shows. Fills `ghostGrids` and everything that BuildFullResGhostMasks() does.
Status GetHardMask(KmeExpContext& context, const GhostCells& cells, const GhostPixels& pixels);

/// Brings the verdicts down to pixels, along edges of the picture: `deghostPlanes`, `ghostMasks`,
/// `deghostExtraPlane` and the weights of all frames. `sure` are cells of ghosts beyond doubt. Frames that
/// can't be used are noted in `twoFrameMarker`.
Status BuildFullResGhostMasks(KmeExpContext& context, const GhostCells& cells, const GhostPixels& pixels,
                              ConstMask sure);

}  // namespace tov
