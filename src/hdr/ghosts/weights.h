// From which frame each pixel of the picture comes, with soft boundaries along the picture's edges.
#pragma once

#include "hdr/ghosts/ghost_shot.h"
#include "hdr/ghosts/mask_set.h"

namespace tov {

struct FrameChoice {
    Mask dark, bright;  ///< neither: the reference
    ConstMask warm;     ///< white skin and lamps, which take more of the darkest frame
};

/// Sets `deghostWeights`, from 0 to 256, and notes where skin comes from. Needs `deghostPlanes`.
Status setFrameWeights(const GhostShot& shot, const FrameChoice& choice, ShotGhosts& ghosts);

/// Sets `deghostGrids` to the means of these weights over blocks, which add up to 255.
Status averageWeights(const ShotGhosts& ghosts, ReducedSize size, const ShotBlocks& blocks,
                      ShotBlockWeights& means);

}  // namespace tov
