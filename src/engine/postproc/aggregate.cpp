#include "engine/postproc/aggregate.h"

#include "engine/postproc/arms.h"
#include "engine/postproc/region_sums.h"

namespace tov {
namespace {

template <class Sums, class Count>
void writeRow(const Sums& sums, int y, Range span, const CostVolume<uint8_t>& out, int index, Count count) {
    for (int x = span.begin; x < span.end; ++x) writeMeans(sums.at(x, y), count, out.at(x, y) + index);
}

template <class Sums>
Status aggregate(QcvParallelPool* pool, const CostVolume<const uint8_t>& in, const CostVolume<uint8_t>& out,
                 const CrossArms& arms, const Region& region) {
    return forRegionSums<Sums>(
        pool, in, in.data == out.data, arms, region, kSumBlock,
        [&](const Sums& sums, int y, int index, int count) {
            withCount(count, [&](auto n) { writeRow(sums, y, region.span(y), out, index, n); });
        });
}

}  // namespace

Status crossAggregateVH(QcvParallelPool* pool, const CostVolume<const uint8_t>& in,
                        const CostVolume<uint8_t>& out, const CrossArms& arms, const Region& region) {
    return aggregate<VerticalFirst>(pool, in, out, arms, region);
}

Status crossAggregateHV(QcvParallelPool* pool, const CostVolume<const uint8_t>& in,
                        const CostVolume<uint8_t>& out, const CrossArms& arms, const Region& region) {
    return aggregate<HorizontalFirst>(pool, in, out, arms, region);
}

}  // namespace tov
