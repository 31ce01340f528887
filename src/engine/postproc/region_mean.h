// Means over the support regions of an 8-bit map. The region of a pixel is the union of the horizontal arms
// of the pixels on its vertical arms.
#pragma once

#include "base/status.h"
#include "engine/postproc/disparity.h"
#include "tovalin/parallel.h"

namespace tov {

/// The rounded mean of `values` over the region of each pixel. 0 outside `region`.
Status crossRegionMeanMT(QcvParallelPool* pool, Plane<const uint8_t> values, const CrossArms& arms,
                         Plane<uint8_t> means, const Region& region);

/// How much horizontal texture surrounds each pixel: the rounded mean of the gradients, from 0 to 31, over
/// its region with every arm 2 pixels shorter. 0 outside `region`. The image's first and last column count as
/// 31, so that its borders never look flat. Needs at least 2 rows.
Status dispPrepassDriver(QcvParallelPool* pool, Plane<const uint8_t> gray, const CrossArms& arms,
                         Plane<uint8_t> texture, const Region& region);
inline constexpr auto& integralBoxDriver = dispPrepassDriver;  ///< of a region with spans

}  // namespace tov
