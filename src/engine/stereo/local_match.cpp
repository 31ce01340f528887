// Method 2: takes the best cost of every pixel's support region, without asking the neighbours.
#include "engine/postproc/arms.h"
#include "engine/postproc/left_right.h"
#include "engine/postproc/near_outliers.h"
#include "engine/postproc/speckle.h"
#include "engine/postproc/wta.h"
#include "engine/stereo/match_run.h"

namespace tov {

// Costs are filled once and never aggregated into a new volume; the support regions come in at the
// choice of winners. The arms are views into armMemory and floorMemory, so both buffers have to
// live until the last step that reads them.
Status matchLocally(MatchRun& run) {
    const int minD = run.params.minD, numD = run.params.numD;
    Buf<uint8_t> armMemory, floorMemory;
    CrossArms arms, raised;
    const Buf<uint8_t> costMemory = Buf<uint8_t>::alloc(run.volumeSize());
    if (!costMemory) return Status::noMemory;
    const auto costs = run.volume(costMemory.data());
    TOV_TRY(run.costs(costs));
    TOV_TRY(run.support(armMemory, arms));
    // Winners are chosen with the second set of arms, while the percentile step below still reads
    // the first, so the two can't share memory.
    TOV_TRY(run.makeArms(floorMemory, raised));
    if (run.region.rowSpans)
        armFloorSpansMT(run.pool, arms, raised, run.region, 1);
    else
        fourPlanePassMT(run.pool, arms, raised, 1);

    TOV_TRY(run.makeWinners());
    const auto raw = run.disparityRaw.plane<int16_t>(), checked = run.disparityChecked.plane<int16_t>();
    const auto right = run.disparityRight.plane<int16_t>();
    const Winners winners{raw, checked, right, run.uniquenessQ14.plane<uint16_t>()};
    TOV_TRY(wtaSubpixelMT(run.pool, costs, costs, raised, winners, run.region, minD, run.columns()));
    // The check needs both raw and right filled. For scaleCols 0.5 the tolerance is int(2 + 0.5) =
    // 2 pixels.
    invalidMarkMT(run.pool, raw, right, checked, run.region, minD, numD, run.tolerance(), run.columns());

    TOV_TRY(disparityPercentileDriver(run.pool, checked, arms, run.region, minD, numD, 0.3f));
    return speckleFilterMT(run.pool, checked, run.region, {.minDisp = minD, .maxSize = 48});
}

}  // namespace tov
