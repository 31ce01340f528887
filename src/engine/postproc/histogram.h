// Passes that judge a disparity by all others of the map: rare values, isolated groups of values, extremes.
// Disparities from 16 minDisp on count, inside `region` only. Limits are in 1/16 pixel, ends included.
#pragma once

#include "engine/postproc/disparity.h"
#include "tovalin/parallel.h"

namespace tov {

/// Gives Invalid::outOfRange to disparities outside [low, high] that are rare: with the two next to it, their
/// whole disparity holds less than `fraction` of the map.
void disparityHistogramFilter(QcvParallelPool* pool, DisparityMap16 disparity, const Region& region,
                              int minDisp, int low, int high, float fraction);

/// Gives Invalid::smallCluster to disparities whose cluster, the unbroken run of used histogram bins around
/// theirs, holds less than `fraction` of the map. 256 bins cover the dispCount disparities.
void disparityClusterFilter(DisparityMap16 disparity, const Region& region, int minDisp, int dispCount,
                            float fraction);

/// Gives Invalid::outOfRange to every disparity outside [low, high].
void invalidateOutOfRangeMT(QcvParallelPool* pool, DisparityMap16 disparity, const Region& region,
                            int minDisp, int low, int high);

/// The smallest and largest disparity; 32767 and -32768 when there is none.
void disparityMinMax(QcvParallelPool* pool, Plane<const int16_t> disparity, const Region& region, int minDisp,
                     int* min, int* max);

/// Percentiles of the nonzero levels of an 8-bit map, perMille from each end; 255 and 0 when there is none.
void nonzeroPercentilesU8(QcvParallelPool* pool, Plane<const uint8_t> levels, const Region& region,
                          int perMille, int* low, int* high);

/// By region: the whole frame (`Full`), or spans.
inline constexpr auto& disparityHistogramFilterFull = disparityHistogramFilter;
inline constexpr auto& disparityClusterFilterFull = disparityClusterFilter;
inline constexpr auto& invalidateOutOfRangeMT2 = invalidateOutOfRangeMT;
inline constexpr auto& disparityMinMaxInSpans = disparityMinMax;
inline constexpr auto& nonzeroPercentilesInSpansU8 = nonzeroPercentilesU8;

}  // namespace tov
