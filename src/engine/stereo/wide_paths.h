// The four paths of semi-global matching for costs and penalties that don't fit into 8 bits: for cost kinds
// of one's own. The library's own kinds do, see sgm.h.
#pragma once

#include "engine/postproc/aggregate.h"
#include "engine/stereo/sgm.h"

namespace tov {

/// Sums of all four paths. `costs` and `sums` have one layout; four times the largest cost and P2 fit into 15
/// bits.
Status sgmBasicAggregateMT(QcvParallelPool* pool, const CostVolume<const uint8_t>& costs,
                           Plane<const uint8_t> guide, const Region& region, const CostScale& scale,
                           const CostVolume<int16_t>& sums);

/// The same, and the winners: `disparityCopy` is what the right view doesn't contradict by more than
/// `tolerance` whole pixels.
Status sgmBasicAggregateWinnerMT(QcvParallelPool* pool, PlatMemHandle mem,
                                 const CostVolume<const uint8_t>& costs, Plane<const uint8_t> guide,
                                 const Region& region, const CostScale& scale,
                                 const CostVolume<int16_t>& sums, const Winners& winners, int minDisp,
                                 int tolerance, const ColumnMap& columns);

}  // namespace tov
