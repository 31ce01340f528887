// Finds the points of light that become discs when they are out of focus.
#pragma once

#include "engine/refocus/refocus_object.h"

namespace tov {

/// Fills shineMap: 0 for ordinary pixels, up to shineThreshold for lights. Large or ragged bright areas are
/// removed from it, or, for methods 1 and 2, marked in dsMaskB. With enhanceColorSpotLevel 2 every small
/// light gets its strongest colour in workChroma.
Status preprocessShineSpots(RefocusObject& refocus);

}  // namespace tov
