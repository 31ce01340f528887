// What engine/postproc/aggregate.h does in one go, as two steps over the whole volume each: for callers that
// keep the sums between them, to try other arms on the same costs. No stage calls them; they take several
// times the memory.
//
// A volume of sums has the layout of the costs that it comes from. `region` is theirs, and arms stay inside
// it.
#pragma once

#include "base/status.h"
#include "engine/postproc/disparity.h"
#include "tovalin/parallel.h"

namespace tov {

/// sums = the costs of each pixel and of those above it, modulo 2^16.
void columnCostPrefixMT(QcvParallelPool* pool, const CostVolume<const uint8_t>& costs,
                        const CostVolume<uint16_t>& sums, const Region& region);
/// From them, what crossAggregateVH gives.
Status crossMeanRows(QcvParallelPool* pool, const CostVolume<const uint16_t>& sums,
                     const CostVolume<uint8_t>& out, const CrossArms& arms, const Region& region);

/// sums = the costs on the horizontal arms of each pixel.
Status rowWindowSumsMT(QcvParallelPool* pool, const CostVolume<const uint8_t>& costs,
                       const CostVolume<uint32_t>& sums, const CrossArms& arms, const Region& region);
/// From them, what crossAggregateHV gives. Uses up the sums.
Status columnWindowMeanMT(QcvParallelPool* pool, const CostVolume<uint32_t>& sums,
                          const CostVolume<uint8_t>& out, const CrossArms& arms, const Region& region);

/// Of regions with spans.
inline constexpr auto& columnCostPrefixSpansMT = columnCostPrefixMT;
inline constexpr auto& crossMeanRowsSpans = crossMeanRows;
inline constexpr auto& rowWindowSumsSpansMT = rowWindowSumsMT;
inline constexpr auto& columnWindowMeanSpansMT = columnWindowMeanMT;

}  // namespace tov
