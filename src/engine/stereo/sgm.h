// Semi-global matching: costs along four paths, from each side of the image, make neighbouring pixels agree
// on their disparity unless the picture has an edge between them.
#pragma once

#include "base/buf.h"
#include "base/numeric.h"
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

    /// Where the vertical paths enter each of `parts` equal parts of the image, from above and from below.
    /// That takes one more walk than the sums need, but they can then be made for a part at a time.
    Status enterParts(QcvParallelPool* pool, int parts);
    Range part(int i) const { return {cut(i), cut(i + 1)}; }

    /// Writes the sum of both vertical paths in the rows of a part. Parts follow each other from the first
    /// on. Sum is uint8_t when four path costs fit into it, else int16_t.
    template <class Sum>
    void vertical(QcvParallelPool* pool, int part, const CostVolume<Sum>& sums);

    /// Adds both horizontal paths of a row. `memory` has horizontalScratch() bytes, zero before the first
    /// call.
    template <class Sum>
    void addHorizontal(int y, const CostVolume<Sum>& sums, uint8_t* memory) const;
    int64_t horizontalScratch() const { return 4 * cellSize_; }

  private:
    uint8_t* cell(uint8_t* memory, int64_t i) const { return memory + i * cellSize_ + kGuard; }
    enum class Use { nothing, start, add };  // of a path's costs for the sums
    template <Use use, class Sum>
    uint8_t step(const uint8_t* from, uint8_t* to, int least, int guideStep, const uint8_t* cost,
                 Sum* sum) const;
    void resetCell(uint8_t* cell) const;

    // Strips of columns that a path's state of fits a first-level cache.
    static constexpr int kStrip = 64;
    // Which cell a column's costs are in, with a spare one, and the smallest of each.
    struct Columns {
        uint8_t cell[kStrip + 1];
        uint8_t least[kStrip];
    };
    int strips() const { return (region_.width + kStrip - 1) / kStrip; }
    int64_t stripSize() const { return roundUp<int64_t>(sizeof(Columns), 64) + (kStrip + 1) * cellSize_; }
    /// Paths come from above through `front` 0, and from below into part i through 1 + i.
    uint8_t* front(int i, int strip) const {
        return fronts_.data() + (int64_t{i} * strips() + strip) * stripSize();
    }
    void startFront(uint8_t* front) const;
    template <Use use, class Sum>
    void walk(uint8_t* front, int strip, Range rows, int direction, const CostVolume<Sum>& sums) const;
    int cut(int i) const { return static_cast<int>(int64_t{region_.height} * i / parts_); }

    static constexpr int kGuard = 32;  // in front of a cell's costs, and behind them

    CostVolume<const uint8_t> costs_;
    Plane<const uint8_t> guide_;
    Region region_;
    int p1_;
    int64_t cellSize_;
    int parts_ = 1;
    Buf<uint8_t> fronts_;
    uint8_t sgmP2Table_[256];  // P2' for each step of the guide
};

/// The sums of all four paths, a part of the image at a time; `sums` has room for the largest one. Calls
/// row(y, sums) when those of a row are complete and still in the cache.
template <class Sum, class Row>
Status sgmForSummedRows(QcvParallelPool* pool, SgmPaths& paths, int parts, CostVolume<Sum> sums, Row row) {
    TOV_TRY(paths.enterParts(pool, parts));
    constexpr int kBands = 16;
    const Buf<uint8_t> memory = Buf<uint8_t>::zeroed(kBands * paths.horizontalScratch());
    if (!memory) return Status::noMemory;
    for (int i = 0; i < parts; ++i) {
        const Range rows = paths.part(i);
        sums.firstRow = rows.begin;
        paths.vertical(pool, i, sums);
        // A part has few rows: the last band mustn't take all that are left over.
        int cuts[kBands + 1];
        for (int band = 0; band <= kBands; ++band) cuts[band] = rows.length() * band / kBands;
        forBands(pool, rows.length(), bandsAt(cuts, kBands), [&](int first, int end, int band) {
            for (int y = rows.begin + first; y < rows.begin + end; ++y) {
                paths.addHorizontal(y, sums, memory.data() + band * paths.horizontalScratch());
                row(y, sums);
            }
        });
    }
    return Status::ok;
}

/// The same for a volume that keeps all sums.
template <class Sum, class Row>
Status sgmAggregateCostsVariantMT2(QcvParallelPool* pool, SgmPaths& paths, const CostVolume<Sum>& sums,
                                   Row row) {
    return sgmForSummedRows(pool, paths, 1, sums, [&](int y, const CostVolume<Sum>&) { row(y); });
}

}  // namespace tov
