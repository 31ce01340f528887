/*
 * Runs the region sums over a source of costs and writes their means into a volume. The Sums type
 * decides which direction is summed first; the entry points differ in that and in whether the
 * costs come from a volume or from the caller's own source.
 */
#include "engine/postproc/aggregate.h"

#include "base/buf.h"
#include "engine/postproc/arms.h"
#include "engine/postproc/region_sums.h"

namespace tov {
namespace {

template <class Sums>
Status aggregate(QcvParallelPool* pool, CostSource& in, const CostVolume<uint8_t>& out, const CrossArms& arms,
                 const Region& region) {
    SumPass<Sums> pass(pool, in, out.dispCount, arms, region);
    // The pass says how much working memory it needs and borrows it for the run. If there is none,
    // `out` hasn't been written yet.
    const Buf<uint8_t> memory = Buf<uint8_t>::alloc(pass.memorySize());
    if (!memory) return Status::noMemory;
    pass.run(memory.data(), meansInto(out));
    return Status::ok;
}

}  // namespace

Status crossAggregateVH(QcvParallelPool* pool, const CostVolume<const uint8_t>& in,
                        const CostVolume<uint8_t>& out, const CrossArms& arms, const Region& region) {
    // Equal pointers mean that the means replace costs in the volume being read, which the source
    // has to know.
    VolumeCosts costs(in, region, in.data == out.data);
    return aggregate<VerticalFirst>(pool, costs, out, arms, region);
}

Status crossAggregateRows(QcvParallelPool* pool, CostSource& in, const CostVolume<uint8_t>& out,
                          const CrossArms& arms, const Region& region) {
    return aggregate<VerticalFirst>(pool, in, out, arms, region);
}

Status crossAggregateHV(QcvParallelPool* pool, const CostVolume<const uint8_t>& in,
                        const CostVolume<uint8_t>& out, const CrossArms& arms, const Region& region) {
    VolumeCosts costs(in, region, in.data == out.data);
    return aggregate<HorizontalFirst>(pool, costs, out, arms, region);
}

}  // namespace tov
