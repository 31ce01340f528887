// One scale of light for all exposures of a shot, so that they can take turns without showing.
#pragma once

#include "hdr/shot/context.h"

namespace tov {

/// Every frame's curve becomes that of the reference, for the light that its levels have there. What is
/// brighter than white goes on in proportion, and a shoulder brings the scene's most light back to white.
/// Returns how much the darkest frame's colours grow with its light: in 1/256, by level.
std::array<int16_t, 256> shareLight(const KmeExpSettings& host, ShotExposures& exposures);

}  // namespace tov
