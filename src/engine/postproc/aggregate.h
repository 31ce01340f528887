// Smooths a matching-cost volume over the support regions: for each disparity on its own, a pixel's cost
// becomes the rounded mean, (sum + N / 2) / N, of the N costs in its region.
#pragma once

#include "base/status.h"
#include "engine/postproc/disparity.h"
#include "tovalin/parallel.h"

namespace tov {

class CostSource;

/// The region of a pixel is the union of the vertical arms of the pixels on its horizontal arms. `in` and
/// `out` have one layout and may be the same volume. Costs outside `region` stay.
Status crossAggregateVH(QcvParallelPool* pool, const CostVolume<const uint8_t>& in,
                        const CostVolume<uint8_t>& out, const CrossArms& arms, const Region& region);

/// The same for costs that are found row by row, see region_sums.h, and that no volume ever holds.
Status crossAggregateRows(QcvParallelPool* pool, CostSource& in, const CostVolume<uint8_t>& out,
                          const CrossArms& arms, const Region& region);

/// The other way round: the union of the horizontal arms of the pixels on its vertical arms.
Status crossAggregateHV(QcvParallelPool* pool, const CostVolume<const uint8_t>& in,
                        const CostVolume<uint8_t>& out, const CrossArms& arms, const Region& region);

/// By region: spans, or the whole frame before the semi-global sums.
inline constexpr auto& crossAggregateVHSpans = crossAggregateVH;
inline constexpr auto& crossAggregateHVSpans = crossAggregateHV;
inline constexpr auto& sgmPrepareMT2 = crossAggregateVH;

}  // namespace tov
