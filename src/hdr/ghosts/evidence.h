// What the ghost stage knows about each cell and pixel before it judges whole regions.
#pragma once

#include "hdr/ghosts/cells.h"
#include "hdr/ghosts/ghost_shot.h"

namespace tov {

/// Levels of brightness and colourfulness, a cell's mean, in a frame that repeats the outer ones.
using LevelGrid = Plane<const int16_t>;

struct GhostCells {
    LevelGrid dark, reference, bright;
    Mask darkDiff, brightDiff;      ///< the frame differs from the reference
    Mask darkDetail, brightDetail;  ///< the frame shows more than the reference
    Mask refSat;                    ///< only the reference is white
    Mask darkBlack, brightSat;      ///< the frame shows nothing
    MaskSet memory;

    /// Everything clear. Gives the blocks' grids of the frames' levels their frame, which later stages
    /// expect: once for a shot.
    Status create(const GhostShot& shot, ShotBlocks& blocks);
};

/// At reduced size.
struct GhostPixels {
    Mask darkDiff, brightDiff;  ///< differences that leave no doubt
    Mask darkBlack, brightSat;  ///< the frame shows nothing
    MaskSet memory;

    Status create(ReducedSize size);
};

/// What parts shadows from the rest.
struct ShadowLevels {
    int reference;
    int dark;  ///< of the darkest frame: above it the reference is bright
};
ShadowLevels findShadowLevels(const ShotByRole& shot);

/// Fills the masks of cells and pixels. Sets `deghostLumaLevel`, and what measureDifferences() keeps.
Status ClassifyGhostBlocks(const GhostShot& shot, const ShotAlignment& alignment, ShotGhosts& ghosts,
                           GhostCells& cells, GhostPixels& pixels);

}  // namespace tov
