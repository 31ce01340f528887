// The large forms of a picture, without its details.
#pragma once

#include <cstdint>

#include "base/plane.h"
#include "base/status.h"

namespace tov {

/// Halves `src` down to a pixel's width or height and goes back up again, mixing in less of each finer level:
/// 90 % of the second coarsest, 58 % of the next, 38 %, ..., some 3 % of the source at 1000 x 750. The mean
/// stays about the same. `dst` may be `src`. A plane narrower or lower than 2 pixels is its own result.
Status KME_PyramidFilter(Plane<const int16_t> src, Plane<int16_t> dst);

}  // namespace tov
