// From which frame each pixel of the picture comes, with soft boundaries along the picture's edges.
#pragma once

#include "hdr/ghosts/mask_set.h"
#include "hdr/many/context.h"

namespace tov {

/// The context's `deghostPlanes`.
enum GhostPlane : uint8_t { kDarkGhosts, kDarkUse, kBrightGhosts, kBrightUse, kAllGhosts };

struct FrameChoice {
    Mask dark, bright;  ///< neither: the reference
    ConstMask warm;     ///< white skin and lamps, which take more of the darkest frame
};

/// Sets `deghostWeights`, from 0 to 256, and their means over blocks, `deghostGrids`, which add up to 255.
/// Needs `deghostPlanes`.
Status setFrameWeights(KmeExpContext& context, const FrameChoice& choice);

}  // namespace tov
