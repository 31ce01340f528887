// Semi-global matching: costs along four paths, from each side of the image, make neighbouring pixels agree
// on their disparity unless the picture has an edge between them.
#pragma once

#include "base/buf.h"
#include "base/status.h"
#include "engine/postproc/disparity.h"
#include "engine/stereo/cost.h"
#include "imgproc/parallel/bands.h"

namespace tov {

/// P2' for a step of the guide. Edges of the picture are where depth may jump.
constexpr int largeStep(const CostScale& scale, int guideStep) {
    const int more = scale.p2 - scale.p1;
    return scale.p1 + (guideStep < 3    ? more
                       : guideStep < 8  ? 3 * more / 4
                       : guideStep < 20 ? more / 2
                                        : more / 4);
}

/// The path's cost of disparity i at pixel p, coming from pixel q, is
///
///     L(p, i) = cost(p, i) + min(L(q, i), L(q, i +- 1) + P1, min L(q) + P2') - min L(q)
///
/// where P2' falls from P2 toward P1 as the guide's step from q to p grows.
class SgmPaths {
  public:
    /// All views outlive the object. `costs` and `sums` have one layout. The largest cost and P2 add up to
    /// 255 at most; beyond that, see engine/variants/plain_paths.h.
    SgmPaths(const CostVolume<const uint8_t>& costs, Plane<const uint8_t> guide, const Region& region,
             const CostScale& scale);

    /// Writes the sum of both vertical paths. Sum is uint8_t when four path costs fit into it, else int16_t.
    template <class Sum>
    Status vertical(QcvParallelPool* pool, const CostVolume<Sum>& sums) const;

    /// Adds both horizontal paths of a row. `memory` has horizontalScratch() bytes, zero before the first
    /// call.
    template <class Sum>
    void addHorizontal(int y, const CostVolume<Sum>& sums, uint8_t* memory) const;
    int64_t horizontalScratch() const { return 4 * cellSize_; }

  private:
    uint8_t* cell(uint8_t* memory, int64_t i) const { return memory + i * cellSize_ + kGuard; }
    template <bool Add, class Sum>
    uint8_t step(const uint8_t* from, uint8_t* to, int least, int guideStep, const uint8_t* cost,
                 Sum* sum) const;
    void resetCell(uint8_t* cell) const;

    static constexpr int kGuard = 32;  // in front of a cell's costs, and behind them

    CostVolume<const uint8_t> costs_;
    Plane<const uint8_t> guide_;
    Region region_;
    int p1_;
    int64_t cellSize_;
    uint8_t sgmP2Table_[256];  // P2' for each step of the guide
};

/// The sums of all four paths; `row(y)` is called when those of a row are complete and still in the cache.
template <class Sum, class Row>
Status sgmAggregateCostsVariantMT2(QcvParallelPool* pool, const SgmPaths& paths, int rows,
                                   const CostVolume<Sum>& sums, Row row) {
    TOV_TRY(paths.vertical(pool, sums));
    constexpr int kBands = 16;
    const Buf<uint8_t> memory = Buf<uint8_t>::zeroed(kBands * paths.horizontalScratch());
    if (!memory) return Status::noMemory;
    forBands(pool, rows, {kBands}, [&](int first, int end, int band) {
        for (int y = first; y < end; ++y) {
            paths.addHorizontal(y, sums, memory.data() + band * paths.horizontalScratch());
            row(y);
        }
    });
    return Status::ok;
}

}  // namespace tov
