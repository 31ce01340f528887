// A median that keeps upright and level lines, which a square one of the same reach would wipe out. No stage
// calls it.
#pragma once

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"
#include "tovalin/types.h"

namespace tov {

/// Replaces every value of the image's plane 0 by the median of the 13 up to 3 rows or 3 columns away from
/// it. The plane is mirrored about its edges, but a row below the last one counts as the one 6 rows above it.
/// Unsupported: plane 0 doesn't hold one byte per pixel.
Status crossMedian7x7(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& image);

/// The same on the calling thread, with scratch of the plane's size.
void crossMedian7x7(Plane<uint8_t> plane, Plane<uint8_t> scratch);

}  // namespace tov
