// The depth of blown-out lights. They have no structure to match by, and a lamp whose picture was merged from
// several exposures easily ends up in front of the wall that it hangs on.
#pragma once

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

/// Looks at every connected light, the pixels with a luma above `threshold`. One that has levels on both
/// sides of three eighths of the map's range, or hardly any levels, is corrected: what is near takes the
/// farthest level around the light and a quarter of full weight, or no level and no weight when all around is
/// near too; what is far keeps its level and a quarter of its weight. Planes have one size.
Status highlightRegionMask(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<uint8_t> map,
                           Plane<uint32_t> weights, int threshold);

/// Doesn't ask which light a pixel belongs to: every bright one that is near or has no level goes to the far
/// end of the rest's range, and hardly counts.
Status highlightRegionMaskSimple(Plane<const uint8_t> luma, Plane<uint8_t> map, Plane<uint32_t> weights,
                                 int threshold);

}  // namespace tov
