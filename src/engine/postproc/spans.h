// Cutting a region into bands of equal work, so that no thread waits for the one with the long rows.
#pragma once

#include "engine/postproc/disparity.h"
#include "imgproc/parallel/bands.h"

namespace tov {

/// The number of pixels inside the spans.
int32_t spanWorkTotal(int rows, const RowSpan* spans);

/// Fills offsets[0, rows) of a span-packed volume and returns its size in elements. Offsets are right while
/// the size fits 32 bits; the caller gives up beyond.
int64_t packVolumeRows(int rows, const RowSpan* spans, int dispCount, int32_t* offsets);

/// Bands of rows, for forBands:
///
///     forBands(pool, region.height, splitRowsByWork(region), [&](int first, int end, int) { ... });
struct WorkBands {
    static constexpr int kMost = 8;
    int count = 0;
    int cuts[kMost + 1] = {};  ///< count + 1 ascending ones, from 0 to the number of rows

    operator BandRule() const { return bandsAt(cuts, count); }
};

/// Bands of about equal work: each ends before the row with which its pixels would reach the total /
/// count, rounded; the last takes the rest. Without spans, bands of equal height.
WorkBands splitRowsByWork(const Region& region, int count = WorkBands::kMost);
inline constexpr auto& splitRowListByWork = splitRowsByWork;  ///< of a region with a row list

}  // namespace tov
