// One scale of light for all exposures of a shot, so that they can take turns without showing.
#pragma once

#include "hdr/shot/context.h"

namespace tov {

/// Draws the curves of all frames: the light that their levels would have in the reference, with a shoulder
/// up to the scene's `mostLight`. Colours get gains to go with it.
Status shareLight(const KmeExpSettings& host, ShotExposures& exposures, ShotMatching& matching);

}  // namespace tov
