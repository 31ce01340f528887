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

/// Eight bands of rows or columns, for forBands:
///
///     forBands(pool, region.height, rowBands(region), [&](int first, int end, int) { ... });
struct WorkBands {
    static constexpr int kCount = 8;
    int cuts[kCount + 1];  ///< ascending, from 0 to the number of rows or columns

    operator BandRule() const { return bandsAt(cuts, kCount); }
};

/// Bands of about equal work: each ends before the item with which its pixels would reach the total / 8,
/// rounded; the last takes the rest. Without spans, bands of equal size.
WorkBands rowBands(const Region& region);
WorkBands columnBands(const Region& region);

}  // namespace tov
