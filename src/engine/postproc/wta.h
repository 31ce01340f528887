// Disparities straight from costs that are smoothed over support regions, without asking the neighbours.
#pragma once

#include "base/status.h"
#include "engine/postproc/disparity.h"
#include "tovalin/parallel.h"

namespace tov {

/// Where the winners go.
struct Winners {
    DisparityMap16 disparity;
    DisparityMap16 disparityCopy;   ///< the same values, for the passes that will change them
    DisparityMap16 rightDisparity;  ///< the right view's winners; without data they aren't searched
    Plane<uint16_t> uniquenessMap;  ///< 16384: the best cost is 8 % below all but its neighbours
};

/// Smooths the costs in both orders, first crossAggregateHV, and picks every pixel's disparity with the
/// smallest sum, to 1/16 pixel. The smoothed costs are left in `out`, which may be `in`. Outside `region`
/// disparities get the code Invalid::outsideRegion and uniqueness 0. Without memory nothing is written.
/// `columns` serves the right view. Invalid: more than kMostDisparities.
Status wtaSubpixelMT(QcvParallelPool* pool, const CostVolume<const uint8_t>& in,
                     const CostVolume<uint8_t>& out, const CrossArms& arms, const Winners& winners,
                     const Region& region, int minDisp, const ColumnMap& columns);
inline constexpr auto& wtaSubpixelSpansMT = wtaSubpixelMT;  ///< of a region with spans

}  // namespace tov
