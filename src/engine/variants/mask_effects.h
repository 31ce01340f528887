// Effects inside a mask that fade out towards its edge: stronger colours and softer detail. For renderings
// put together by hosts.
//
// Masks have the size of the luma; any value but 0 counts. All fail without memory, with nothing written.
#pragma once

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

/// Raises faint colours more than strong ones: a pair at distance i from gray is multiplied by
/// ln(1 + (x - 1) i / 128) / ln(x) 128 / i, and the result blended in to a half. Pairs closer than 5 stay.
/// Invalid: an x that isn't above 1.
Status boostChromaLog(QcvParallelPool* pool, Plane<const uint8_t> mask, float x, Plane<ChromaPair> chroma);

/// Raises colours towards the distance `target` from gray, by at most `limit` percent. At once, without a
/// faded edge.
void boostChromaLinear(QcvParallelPool* pool, Plane<const uint8_t> mask, int target, int limit,
                       Plane<ChromaPair> chroma);

/// Blends an image with expWeightFilter of itself.
Status smoothInMaskExp(QcvParallelPool* pool, Plane<const uint8_t> mask, int scale, int radius, int sigma,
                       Plane<uint8_t> image);

}  // namespace tov
