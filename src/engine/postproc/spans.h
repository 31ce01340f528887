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

/// Cuts the rows of `region` into `count` bands: cuts[0] = 0 <= ... <= cuts[count] = region.height. Each band
/// ends before the row with which it would reach the total / count, rounded; the last takes the rest.
void splitRowsByWork(const Region& region, int count, int* cuts);
void splitColumnsByWork(const Region& region, int count, int* cuts);

/// The bands of a pass over `region`: equal work inside spans, else equal height.
///
///     forBands(pool, region.height, RowBands(region), [&](int first, int end, int) { ... });
class RowBands {
  public:
    explicit RowBands(const Region& region) {
        if (region.rowSpans) splitRowsByWork(region, kCount, cuts_);
        balanced_ = region.rowSpans != nullptr;
    }
    operator BandRule() const { return balanced_ ? bandsAt(cuts_, kCount) : bands(kCount); }

  private:
    static constexpr int kCount = 8;
    int cuts_[kCount + 1];
    bool balanced_;
};

/// The same for a pass that runs down columns.
class ColumnBands {
  public:
    explicit ColumnBands(const Region& region) {
        if (region.colSpans) splitColumnsByWork(region, kCount, cuts_);
        balanced_ = region.colSpans != nullptr;
    }
    operator BandRule() const { return balanced_ ? bandsAt(cuts_, kCount) : bands(kCount); }

  private:
    static constexpr int kCount = 8;
    int cuts_[kCount + 1];
    bool balanced_;
};

}  // namespace tov
