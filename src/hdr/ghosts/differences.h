// How far the other frames differ from the reference, pixel by pixel, after both have been moved onto it and
// brought to its brightness.
#pragma once

#include "hdr/ghosts/ghost_shot.h"
#include "hdr/ghosts/mask_set.h"

namespace tov {

/// Levels of luma. They count less where a frame is too dark or too bright to be believed.
struct FrameDifferences {
    Mask near;   ///< the least over the surroundings, which small misplacements leave alone
    Mask plain;  ///< of the pixel itself
};

struct GhostDifferences {
    FrameDifferences dark, bright;
    Mask colour;  ///< 255 where shadows of the reference and of the brightest frame have unlike colours
    __tag_rect covered{};   ///< what both frames show; the rest repeats the nearest pixels inside
    bool restless = false;  ///< much of the picture differs from the darkest frame
    MaskSet memory;
};

/// Leaves copies of both plain differences in `deghostSoftMasks`, and in `deghostRegionMask` the surroundings
/// of small lights, whose number becomes `deghostRegionCount`.
Status measureDifferences(const GhostShot& shot, const ShotAlignment& alignment, ShotGhosts& ghosts,
                          GhostDifferences& differences);

/// Where corners of the reference have moved by themselves, what is around them differs too. `lights` are
/// those of measureDifferences(). Returns how many corners have moved clearly in the darkest frame.
int addMovedCorners(const GhostShot& shot, const ShotAlignment& alignment, ConstMask lights,
                    const GhostDifferences& differences);

}  // namespace tov
