// Sums of an 8-bit map over the support regions of all pixels, whatever the regions' size: what the region
// passes are made of.
//
//     RegionTotals totals;
//     TOV_TRY(totals.prepare(pool, values, arms, region));
//     const Total total = totals.at(x, y);
#pragma once

#include "base/buf.h"
#include "base/status.h"
#include "engine/postproc/disparity.h"
#include "tovalin/parallel.h"

namespace tov {

/// Of an 8-bit map over some region: the sum, and the number of pixels.
struct Total {
    uint32_t sum;
    uint32_t pixels;
};

/// Totals over the support regions of all pixels, each the difference of two running totals of its column.
class RegionTotals {
  public:
    /// Only values and arms inside `region` are read.
    Status prepare(QcvParallelPool* pool, Plane<const uint8_t> values, const CrossArms& arms,
                   const Region& region);

    Total at(int x, int y) const {
        const Total& high = row(y + arms_.down.at(x, y))[x];
        const Total& low = row(y - arms_.up.at(x, y) - 1)[x];
        return {high.sum - low.sum, high.pixels - low.pixels};
    }

  private:
    /// The horizontal arms of rows 0 to y; row -1 is 0.
    Total* row(int y) const { return totals_.data() + (int64_t{y} + 1) * width_; }

    void sumRow(const uint8_t* values, int y, Range span, uint32_t* along) const;

    CrossArms arms_;
    int width_ = 0;
    Buf<Total> totals_;
};

}  // namespace tov
