// Near pixels that stand alone before a far background: matches of a repeated pattern, mostly.
#pragma once

#include "base/status.h"
#include "engine/postproc/disparity.h"
#include "tovalin/parallel.h"

namespace tov {

/// levels = where the searched range has the disparity, from 0 to 255; 0 for its end and for codes. dispCount
/// is at most 128.
void disparityToU8MT(QcvParallelPool* pool, Plane<const int16_t> disparity, Plane<uint8_t> levels,
                     const Region& region, int minDisp, int dispCount);
inline constexpr auto& disparityToU8SpansMT = disparityToU8MT;  ///< of a region with spans

/// mask = 1 where the level is at most `level`, else 0. Both may be one plane.
void levelMaskU8MT(QcvParallelPool* pool, Plane<const uint8_t> levels, Plane<uint8_t> mask,
                   const Region& region, int level);

/// Removes near pixels that stand alone before a far background. Near are the disparities above the middle
/// between the 1st and the 99th percentile; one whose region is far or invalid by more than `fraction` gets
/// the code Invalid::nearOutlier. dispCount is at most 128.
Status disparityPercentileDriver(QcvParallelPool* pool, DisparityMap16 disparity, const CrossArms& arms,
                                 const Region& region, int minDisp, int dispCount, float fraction);
inline constexpr auto& disparityPercentileSpansDriver = disparityPercentileDriver;  ///< with spans

/// The same, but nothing is removed within 8 pixels of a step of more than 1/255 of the searched range: for
/// maps whose objects are thinner than their support regions. No stage calls it.
Status disparityPercentileMaskedDriver(QcvParallelPool* pool, DisparityMap16 disparity, const CrossArms& arms,
                                       const Region& region, int minDisp, int dispCount, float fraction);

}  // namespace tov
