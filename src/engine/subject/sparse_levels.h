// Stray matches far in front of everything else.
#pragma once

#include "base/plane.h"

namespace tov {

/// Clears levels that lie more than one of `disparityRange` matching levels nearer than the map's nearest
/// group of adjoining levels with at least 1 % of its pixels, and their weights; in `second`, another
/// estimate, too. A map without such a group stays.
void removeSparseLevels(Plane<uint8_t> map, Plane<uint8_t> second, Plane<uint32_t> weights,
                        int disparityRange);

}  // namespace tov
