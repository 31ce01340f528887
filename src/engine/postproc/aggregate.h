// Smooths a matching-cost volume over the support regions: for each disparity on its own, a pixel's cost
// becomes the rounded mean, (sum + N / 2) / N, of the N costs in its region.
#pragma once

#include "base/status.h"
#include "engine/postproc/disparity.h"
#include "tovalin/parallel.h"

namespace tov {

/// The region of a pixel is the union of the vertical arms of the pixels on its horizontal arms. `in` and
/// `out` have one layout and may be the same volume. Costs outside `region` stay.
Status crossAggregateVH(QcvParallelPool* pool, const CostVolume<const uint8_t>& in,
                        const CostVolume<uint8_t>& out, const CrossArms& arms, const Region& region);

/// The other way round: the union of the horizontal arms of the pixels on its vertical arms.
Status crossAggregateHV(QcvParallelPool* pool, const CostVolume<const uint8_t>& in,
                        const CostVolume<uint8_t>& out, const CrossArms& arms, const Region& region);

/// By region: spans, or the whole frame before the semi-global sums.
inline constexpr auto& crossAggregateVHSpans = crossAggregateVH;
inline constexpr auto& crossAggregateHVSpans = crossAggregateHV;
inline constexpr auto& sgmPrepareMT2 = crossAggregateVH;

/// Where the winners go.
struct Winners {
    DisparityMap16 disparity;
    DisparityMap16 disparityCopy;   ///< the same values, for the passes that will change them
    DisparityMap16 rightDisparity;  ///< the right view's winners; without data they aren't searched
    Plane<uint16_t> uniquenessMap;  ///< 16384: the best cost is 8 % below all but its neighbours
};

/// Smooths the costs in both orders, first crossAggregateHV, and picks every pixel's disparity with the
/// smallest sum, to 1/16 pixel. The smoothed costs are left in `out`, which may be `in`. Outside `region`
/// disparities get the code Invalid::outsideRegion and uniqueness 0. Without memory the winners stay.
/// `columns` serves the right view, which is searched on the full rectangle only. Invalid: more than
/// kMostDisparities.
Status wtaSubpixelMT(QcvParallelPool* pool, const CostVolume<const uint8_t>& in,
                     const CostVolume<uint8_t>& out, const CrossArms& arms, const Winners& winners,
                     const Region& region, int minDisp, const ColumnMap& columns);
inline constexpr auto& wtaSubpixelSpansMT = wtaSubpixelMT;  ///< of a region with spans

}  // namespace tov
