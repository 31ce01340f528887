// Methods 3, 4 and 5: support regions, then costs along paths; with a depth camera, or over a pyramid.
#include <algorithm>

#include "engine/postproc/aggregate.h"
#include "engine/postproc/near_outliers.h"
#include "engine/postproc/speckle.h"
#include "engine/stereo/coarse_levels.h"
#include "engine/stereo/prior_guide.h"
#include "engine/stereo/sgm.h"
#include "engine/stereo/winners.h"

namespace tov {
namespace {

SgmPaths pathsOf(const MatchRun& run, const CostVolume<uint8_t>& costs) {
    return {costs, run.gray.plane(), run.region, costScale(static_cast<CostKind>(run.params.costKind))};
}

/// The winners of a row, which the check against the right view is going to thin out.
template <class Sum>
void pickRow(MatchRun& run, const CostVolume<Sum>& sums, int y) {
    int16_t* const raw = run.disparityRaw.row<int16_t>(y);
    sgmWinners(sums, run.region, run.params.minD, y, raw, run.uniquenessQ14.row<uint16_t>(y));
    std::copy_n(raw, run.work.width, run.disparityChecked.row<int16_t>(y));
}

/// Semi-global matching of a frame with spans: the winners, and the check against the right view.
template <class Sum>
Status sgmAggregateCostsMT(MatchRun& run, const CostVolume<uint8_t>& costs, const CostVolume<Sum>& sums) {
    const int minD = run.params.minD;
    const auto right = run.disparityRight.plane<int16_t>();
    SgmPaths paths = pathsOf(run, costs);
    TOV_TRY(sgmAggregateCostsVariantMT2(run.pool, paths, sums, [&](int y) { pickRow(run, sums, y); }));
    TOV_TRY(rightDisparityMT<Sum>(run.pool, sums, right, run.region, minD, run.columns()));
    invalidMarkMT(run.pool, run.disparityRaw.plane<int16_t>(), right, run.disparityChecked.plane<int16_t>(),
                  run.region, minD, run.params.numD, run.tolerance(), run.columns());
    return Status::ok;
}

/// The same for a whole frame, whose rows are finished one by one, and for a pyramid. No more sums are kept
/// than those of `parts` equal parts of the frame, one after the other.
template <class Sum>
Status sgmAggregateCostsMT2(MatchRun& run, const CostVolume<uint8_t>& costs, const CoarseLevels& coarse,
                            int parts, const CostVolume<Sum>& rowSums) {
    const int minD = run.params.minD, numD = run.params.numD, width = run.work.width;
    const ColumnMap columns = run.columns();
    SgmPaths paths = pathsOf(run, costs);
    return sgmForSummedRows(run.pool, paths, parts, rowSums, [&](int y, const CostVolume<Sum>& sums) {
        coarse.fuseRow(run, y, sums);
        pickRow(run, sums, y);
        int16_t* const right = run.disparityRight.row<int16_t>(y);
        rightDisparityWta<Sum>(sums.at(0, y), right, width, minD, numD, columns);
        leftRightCheckRow(run.disparityRaw.row<int16_t>(y), right, run.disparityChecked.row<int16_t>(y),
                          {0, width}, minD, numD, run.tolerance(), invalidCode(minD, Invalid::hidden),
                          invalidCode(minD, Invalid::mismatch), columns);
    });
}

/// Finds the costs, smoothed over the support regions.
Status smoothCosts(MatchRun& run, const CrossArms& arms, const CostVolume<uint8_t>& costs) {
    CostRows raw;
    TOV_TRY(run.costs(raw));
    return crossAggregateRows(run.pool, raw, costs, arms, run.region);
}

/// The same with a depth camera, which has a say in the raw costs.
Status smoothGuidedCosts(MatchRun& run, const CrossArms& arms, const PriorGuide& prior,
                         const CostVolume<uint8_t>& costs) {
    TOV_TRY(run.costs(costs));
    prior.disparityWeightBanded(run, costs);
    return crossAggregateVH(run.pool, costs, costs, arms, run.region);
}

/// Matches smoothed costs.
template <class Sum>
Status sgmFamily2Driver(MatchRun& run, const CostVolume<uint8_t>& costs, const CoarseLevels& coarse) {
    TOV_TRY(run.makeWinners());
    // A part's sums are used up while a cache still has them.
    constexpr int kRowsAtATime = 96;
    const bool inSpans = run.region.rowSpans;
    const int parts = inSpans ? 1 : (run.work.height + kRowsAtATime - 1) / kRowsAtATime;
    const int64_t rows = (run.work.height + parts - 1) / parts;
    const Buf<Sum> memory =
        Buf<Sum>::alloc(inSpans ? run.volumeSize() : rows * run.work.width * run.params.numD);
    if (!memory) return Status::noMemory;
    const CostVolume<Sum> sums = run.volume(memory.data());
    return inSpans ? sgmAggregateCostsMT(run, costs, sums)
                   : sgmAggregateCostsMT2(run, costs, coarse, parts, sums);
}

/// Once more without the depth camera if that turns out to mislead.
Status matchAlongPaths(MatchRun& run, const CrossArms& arms, const CoarseLevels& coarse, PriorGuide& prior) {
    const Buf<uint8_t> memory = Buf<uint8_t>::alloc(run.volumeSize());
    if (!memory) return Status::noMemory;
    const CostVolume<uint8_t> costs = run.volume(memory.data());
    const CostScale scale = costScale(static_cast<CostKind>(run.params.costKind));
    const bool sumIn8Bit = 4 * (scale.maxCost + scale.p2) < 256;
    const auto match = sumIn8Bit ? sgmFamily2Driver<uint8_t> : sgmFamily2Driver<int16_t>;

    TOV_TRY(prior.active() ? smoothGuidedCosts(run, arms, prior, costs) : smoothCosts(run, arms, costs));
    TOV_TRY(match(run, costs, coarse));
    if (!prior.disparityMaskMean(run)) return Status::ok;
    TOV_TRY(smoothCosts(run, arms, costs));
    return match(run, costs, coarse);
}

/// Removes near specks before far surfaces, and small islands where the picture gives them no hold.
Status removeOutliers(MatchRun& run, const CrossArms& arms) {
    const int minD = run.params.minD, numD = run.params.numD;
    const auto checked = run.disparityChecked.plane<int16_t>();
    const bool whole = !run.region.rowSpans;
    const float fraction = whole && run.in.lowLightMode && run.params.method == 3 ? 0.5f : 0.3f;
    for (int pass = 0; pass < 2; ++pass)
        TOV_TRY(disparityPercentileDriver(run.pool, checked, arms, run.region, minD, numD, fraction));

    const int border = std::max(run.work.height >> 5, 15);
    const Margins margins{border, border, border + std::max(minD + numD - 1, 0), border + std::max(-minD, 0)};
    TOV_TRY(speckleFilter(run.pool, checked, run.region, {minD}, margins));
    return speckleFilterMT2(run.pool, checked, run.region, {minD}, {run.texture.plane()});
}

}  // namespace

Status matchSemiGlobal(MatchRun& run) {
    CoarseLevels coarse;
    TOV_TRY(coarse.build(run));
    PriorGuide prior;
    TOV_TRY(prior.build(run));
    Buf<uint8_t> armMemory;
    CrossArms arms;
    TOV_TRY(run.support(armMemory, arms));
    TOV_TRY(matchAlongPaths(run, arms, coarse, prior));
    TOV_TRY(prior.refine(run));
    TOV_TRY(removeOutliers(run, arms));
    return prior.collapse(run);
}

}  // namespace tov
