/*
 * Turns a volume of matching costs into disparities in two smoothing passes, each handing its
 * region sums to a callback. The first pass leaves its means in `out`; the second reads them
 * there, overwrites them with its own and picks each pixel's winner from the sums. The optional
 * search for the right view reads `out` too, so it comes last. The three steps run one after
 * another and share one scratch buffer, sized for the largest.
 */
#include "engine/postproc/wta.h"

#include <algorithm>

#include "base/buf.h"
#include "engine/postproc/left_right.h"
#include "engine/postproc/region_sums.h"
#include "engine/postproc/winner.h"

namespace tov {
namespace {

constexpr uint16_t kUnique = 16384;  ///< 1.0 with 14 fraction bits

// A best sum of 0 doesn't count as unique. The 8 % is rounded down: 100 needs a runner-up of at
// least 109, while 10 needs only 11. Adding in 64 bits keeps large sums from wrapping.
bool isUnique(const Winner<uint32_t>& w) {
    return w.best != 0 && w.runnerUp > uint64_t{w.best} + uint64_t{w.best} * 8 / 100;
}

/// The outputs of one row.
struct WinnerRow {
    int16_t *disparity, *copy;
    uint16_t* uniqueness;

    WinnerRow(const Winners& to, int y)
        : disparity(to.disparity.row(y)),
          copy(to.disparityCopy.row(y)),
          uniqueness(to.uniquenessMap.row(y)) {}

    void set(int x, int value, uint16_t unique) const {
        disparity[x] = copy[x] = static_cast<int16_t>(value);
        uniqueness[x] = unique;
    }
};

}  // namespace

Status wtaSubpixelMT(QcvParallelPool* pool, const CostVolume<const uint8_t>& in,
                     const CostVolume<uint8_t>& out, const CrossArms& arms, const Winners& winners,
                     const Region& region, int minDisp, const ColumnMap& columns) {
    const int dispCount = in.dispCount;
    // `decide` holds its costs in a stack array of kMostDisparities, which a larger count would
    // overrun.
    if (dispCount > kMostDisparities) return Status::invalid;
    VolumeCosts raw(in, region, in.data == out.data), smoothed(out, region, true);
    SumPass<HorizontalFirst> smooth(pool, raw, dispCount, arms, region);
    SumPass<VerticalFirst> choose(pool, smoothed, dispCount, arms, region);
    const RightView<uint8_t> rightView{out, region};
    const Buf<uint8_t> memory =
        Buf<uint8_t>::alloc(std::max({smooth.memorySize(), choose.memorySize(), rightView.memorySize()}));
    if (!memory) return Status::noMemory;

    if (region.rowSpans) {
        const int outside = invalidCode(minDisp, Invalid::outsideRegion);
        for (int y = 0; y < region.height; ++y) {
            const WinnerRow row(winners, y);
            const Range span = region.span(y);
            for (int x = 0; x < span.begin; ++x) row.set(x, outside, 0);
            for (int x = span.end; x < region.width; ++x) row.set(x, outside, 0);
        }
    }
    const auto decide = [&](const VerticalFirst& regions, int y, Range span) {
        uint32_t costs[kMostDisparities];
        const WinnerRow row(winners, y);
        for (int x = span.begin; x < span.end; ++x) {
            const RegionSum sum = regions.at(x, y);
            writeMeans(sum, dispCount, out.at(x, y));
            // The winner is picked from the full sums, as the means in `out` have only 8 bits.
            for (int i = 0; i < dispCount; ++i) costs[i] = sum.high[i] - sum.low[i];
            const Winner<uint32_t> winner = pickWinner(costs, dispCount);
            // Index 0 is the largest disparity: with minDisp 0 and 64 disparities, index 10 gives
            // 53, stored as 848 sixteenths.
            const int whole = (minDisp + dispCount - 1 - winner.index) * 16;
            row.set(x, addSubpixel(whole, winnerOffset(costs, dispCount, winner.index)),
                    isUnique(winner) ? kUnique : uint16_t{0});
        }
    };
    smooth.run(memory.data(), meansInto(out));
    choose.run(memory.data(), decide);
    if (winners.rightDisparity)
        rightView.search(pool, winners.rightDisparity, minDisp, columns, memory.data());
    return Status::ok;
}

}  // namespace tov
