// Gives an image the brightness distribution of another, for views whose exposures differ by more than a
// factor. The pipeline matches means and spreads, see mat/tone.h.
#pragma once

#include "base/plane.h"

namespace tov {

/// Each level becomes the first one whose share of darker and equal pixels in `reference` comes nearest to
/// its own share in `image`.
void histogramMatchU8(Plane<uint8_t> image, Plane<const uint8_t> reference);

}  // namespace tov
