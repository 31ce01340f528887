/*
 * Averages each pixel over its support region into a scratch plane, then groups neighbours with
 * nearly equal means and numbers the groups.
 */
#include "engine/variants/region_labels.h"

#include "engine/postproc/islands.h"
#include "engine/postproc/region_mean.h"

namespace tov {

Status crossRegionLabels(QcvParallelPool* pool, Plane<const uint8_t> values, const CrossArms& arms,
                         Plane<uint32_t> labels, uint32_t& count) {
    constexpr int kAll = -1, kMostDifference = 2;
    const Buf<uint8_t> scratch = Buf<uint8_t>::alloc(int64_t{values.width} * values.height);
    if (!scratch) return Status::noMemory;
    const Plane<uint8_t> means = scratch.plane(values.width, values.height);
    Islands islands(means, kAll, kMostDifference);
    if (!islands) return Status::noMemory;
    TOV_TRY(crossRegionMeanMT(pool, values, arms, means, {values.width, values.height}));
    // The islands were given the plane of means before it was filled, so this must follow
    // crossRegionMeanMT.
    islands.find(pool);
    count = islands.number(labels);
    return Status::ok;
}

}  // namespace tov
