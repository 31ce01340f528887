// Whole disparities straight from the costs, without support regions: a quick look at a cost volume, to judge
// it or to seed a search.
#pragma once

#include "base/status.h"
#include "engine/postproc/disparity.h"
#include "tovalin/parallel.h"

namespace tov {

/// The whole disparity with the smallest cost, the largest among equals, and how clearly it wins:
///
///     min((second - smallest) / smallest, 1) with 14 fraction bits, 0 for a smallest cost of 0 or less,
///
/// where `second` leaves out the two neighbours. Where every cost is the largest of its type, nothing wins:
/// the disparity is minDisp + dispCount, one more than any that is searched. Outside `region` the maps hold
/// Invalid::outsideRegion and 0. Invalid, with nothing written, for more than kMostDisparities.
template <class T>
Status wtaWhole(QcvParallelPool* pool, const CostVolume<const T>& costs, DisparityMap16 disparity,
                Plane<uint16_t> confidence, const Region& region, int minDisp);

/// By the type of the costs, and by region: spans, or whole rows.
inline constexpr auto& wtaIntSpansU8MT = wtaWhole<uint8_t>;
inline constexpr auto& wtaIntSpansS16MT = wtaWhole<int16_t>;
inline constexpr auto& wtaIntSpansU32MT = wtaWhole<uint32_t>;
inline constexpr auto& wtaUniquenessU8MT = wtaWhole<uint8_t>;
inline constexpr auto& wtaUniquenessS16MT = wtaWhole<int16_t>;
inline constexpr auto& wtaUniquenessU32MT = wtaWhole<uint32_t>;

}  // namespace tov
