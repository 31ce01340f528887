// Sums of an 8-bit map over the support regions of all pixels, whatever the regions' size: what the region
// passes are made of.
//
//     RegionTotals totals;
//     TOV_TRY(totals.prepare(pool, mem, values, arms, region, 0));
//     const Total total = totals.at(x, y);
#pragma once

#include <algorithm>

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
    /// Arms count as `shorter` pixels shorter than they are. Only values inside `region` are read.
    Status prepare(QcvParallelPool* pool, PlatMemHandle mem, Plane<const uint8_t> values,
                   const CrossArms& arms, const Region& region, int shorter);

    Total at(int x, int y) const {
        const Total& high = row(y + arm(arms_.down, x, y))[x];
        const Total& low = row(y - arm(arms_.up, x, y) - 1)[x];
        return {high.sum - low.sum, high.pixels - low.pixels};
    }

  private:
    int arm(const Plane<uint8_t>& arms, int x, int y) const { return std::max(arms.at(x, y) - shorter_, 0); }
    /// The horizontal arms of rows 0 to y; row -1 is 0.
    Total* row(int y) const { return totals_.data() + (int64_t{y} + 1) * width_; }

    void sumRow(const uint8_t* values, int y, Range span, uint32_t* along) const;

    CrossArms arms_;
    int shorter_ = 0, width_ = 0;
    Buf<Total> totals_;
};

}  // namespace tov
