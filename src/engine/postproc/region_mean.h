// Means over the support regions of an 8-bit map. The region of a pixel is the union of the horizontal arms
// of the pixels on its vertical arms.
#pragma once

#include "base/status.h"
#include "engine/postproc/disparity.h"
#include "tovalin/memory.h"
#include "tovalin/parallel.h"

namespace tov {

/// How much horizontal texture surrounds each pixel: the rounded mean of the gradients, from 0 to 31, over
/// its region with every arm 2 pixels shorter. 0 outside `region`. The image's first and last column count as
/// 31, so that its borders never look flat. Needs at least 2 rows.
Status dispPrepassDriver(QcvParallelPool* pool, PlatMemHandle mem, Plane<const uint8_t> gray,
                         const CrossArms& arms, Plane<uint8_t> texture, const Region& region);

/// Removes near pixels that stand alone before a far background. Near are the disparities above the middle
/// between the 1st and the 99th percentile; one whose region is far or invalid by more than `fraction` gets
/// the code Invalid::nearOutlier. dispCount is at most 128.
Status disparityPercentileDriver(QcvParallelPool* pool, PlatMemHandle mem, Plane<int16_t> disparity,
                                 const CrossArms& arms, const Region& region, int minDisp, int dispCount,
                                 float fraction);

}  // namespace tov
