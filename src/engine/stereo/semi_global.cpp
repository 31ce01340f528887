#include <algorithm>

#include "engine/postproc/aggregate.h"
#include "engine/postproc/left_right.h"
#include "engine/postproc/near_outliers.h"
#include "engine/postproc/speckle.h"
#include "engine/postproc/winner.h"
#include "engine/stereo/coarse_levels.h"
#include "engine/stereo/prior_guide.h"
#include "engine/stereo/sgm.h"

namespace tov {
namespace {

/// The winners of a row of summed costs, and how clearly they win.
template <class Sum>
void pickRow(MatchRun& run, const CostVolume<Sum>& sums, int y) {
    const int minD = run.params.minD, numD = run.params.numD;
    int16_t* const raw = run.disparityRaw.row<int16_t>(y);
    int16_t* const checked = run.disparityChecked.row<int16_t>(y);
    uint16_t* const uniqueness = run.uniquenessQ14.row<uint16_t>(y);
    const Range span = run.region.span(y);
    const int16_t outside = invalidCode(minD, Invalid::outsideRegion);
    for (int x = 0; x < run.work.width; ++x) {
        if (!span.contains(x)) {
            raw[x] = checked[x] = outside;
            uniqueness[x] = 0;
            continue;
        }
        const Winner<Sum> winner = pickWinner<Sum>(sums.at(x, y), numD);
        raw[x] = checked[x] = static_cast<int16_t>((minD + numD - 1 - winner.index) * 16);
        uniqueness[x] = uniquenessQ14(winner);
    }
}

/// Semi-global matching, the winners, and the check against the right view.
template <class Sum>
Status aggregateAndPick(MatchRun& run, const CostVolume<uint8_t>& costs, const CoarseLevels& coarse,
                        const CostVolume<Sum>& sums) {
    const int minD = run.params.minD, numD = run.params.numD;
    const int tolerance = run.tolerance();
    const ColumnMap columns = run.columns();
    const auto raw = run.disparityRaw.plane<int16_t>(), right = run.disparityRight.plane<int16_t>();
    const auto checked = run.disparityChecked.plane<int16_t>();
    const SgmPaths paths(costs, run.gray.plane(), run.region,
                         costScale(static_cast<CostKind>(run.params.costKind)));
    const bool whole = !run.region.rowSpans;
    TOV_TRY(sgmAggregateCostsMT(run.pool, paths, run.work.height, sums, [&](int y) {
        coarse.fuseRow(run, y, sums);
        pickRow(run, sums, y);
        if (!whole) return;
        rightDisparityWta<Sum>(sums.at(0, y), right.row(y), run.work.width, minD, numD, columns);
        leftRightCheckRow(raw.row(y), right.row(y), checked.row(y), {0, run.work.width}, minD, numD,
                          tolerance, columns);
    }));
    if (whole) return Status::ok;
    TOV_TRY(rightDisparityMT<Sum>(run.pool, run.memory, sums, right, run.region, minD, columns));
    invalidMarkMT(run.pool, raw, right, checked, run.region, minD, numD, tolerance, columns);
    return Status::ok;
}

template <class Sum>
Status aggregateInto(MatchRun& run, const CostVolume<uint8_t>& costs, const CoarseLevels& coarse) {
    const Buf<Sum> memory = Buf<Sum>::alloc(run.volumeSize());
    if (!memory) return Status::noMemory;
    return aggregateAndPick(run, costs, coarse, MatchRun::volumeLike(costs, memory.data()));
}

/// Removes near specks before far surfaces, and small islands where the picture gives them no hold.
Status removeOutliers(MatchRun& run, const CrossArms& arms) {
    const int minD = run.params.minD, numD = run.params.numD;
    const auto checked = run.disparityChecked.plane<int16_t>();
    const bool whole = !run.region.rowSpans;
    const float fraction = whole && run.in.lowLightMode && run.params.method == 3 ? 0.5f : 0.3f;
    for (int pass = 0; pass < 2; ++pass)
        TOV_TRY(
            disparityPercentileDriver(run.pool, run.memory, checked, arms, run.region, minD, numD, fraction));

    const int border = std::max(run.work.height >> 5, 15);
    const Margins margins{border, border, border + std::max(minD + numD - 1, 0), border + std::max(-minD, 0)};
    TOV_TRY(speckleFilter(run.memory, checked, run.region, {minD}, margins));
    return speckleFilterMT(run.pool, run.memory, checked, run.region, {minD}, {run.texture.plane()});
}

}  // namespace

Status matchSemiGlobal(MatchRun& run) {
    CoarseLevels coarse;
    TOV_TRY(coarse.build(run));
    PriorGuide prior;
    TOV_TRY(prior.build(run));
    Buf<uint8_t> costMemory, armMemory;
    Buf<int32_t> rowOffsets;
    CostVolume<uint8_t> costs;
    CrossArms arms;
    TOV_TRY(run.costs(costMemory, rowOffsets, costs));
    TOV_TRY(run.support(armMemory, arms));
    prior.disparityWeightBanded(run, costs);

    const CostScale scale = costScale(static_cast<CostKind>(run.params.costKind));
    const bool fitsByte = 4 * (scale.most + scale.p2) < 256;
    const auto match = [&] {
        TOV_TRY(crossAggregateVH(run.pool, run.memory, costs, costs, arms, run.region));
        return fitsByte ? aggregateInto<uint8_t>(run, costs, coarse)
                        : aggregateInto<int16_t>(run, costs, coarse);
    };
    TOV_TRY(match());
    if (prior.disparityMaskMean(run)) {
        costMemory = {};  // before the same is made again
        TOV_TRY(run.costs(costMemory, rowOffsets, costs));
        TOV_TRY(match());
    }
    TOV_TRY(prior.refine(run));
    TOV_TRY(removeOutliers(run, arms));
    return prior.collapse(run);
}

}  // namespace tov
