/*
 * Chooses between three ways of summing path costs, by whether the costs fit 8 bits and whether
 * there is a pool. Only the serial one, the path from the left, is followed by the text file. A
 * file that can't be opened doesn't change the returned status.
 */
#include "engine/variants/sgm_dump.h"

#include "base/file.h"

namespace tov {
namespace {

template <class Sum>
void write(const Region& region, const CostVolume<Sum>& sums, const char* folder) {
    char path[512];
    const int length = std::snprintf(path, sizeof path, "%s/a_aggcost_volume_true.txt", folder);
    // A path cut off by the buffer would name another file, so nothing is written then.
    if (length < 0 || length >= static_cast<int>(sizeof path)) return;
    File file = openFile(path, "w");
    if (!file) return;
    for (int y = 0; y < region.height; ++y) {
        const Range span = region.span(y);
        for (int x = span.begin; x < span.end; ++x) {
            for (int i = 0; i < sums.dispCount; ++i) std::fprintf(file.get(), "%d ", int{sums.at(x, y)[i]});
        }
        std::fputc('\n', file.get());
    }
    finishFile(std::move(file), path);
}

}  // namespace

template <class Sum>
Status sgmAggregateDebugDump(QcvParallelPool* pool, const PathInput& in, const CostVolume<Sum>& sums,
                             const char* folder) {
    if (in.scale.maxCost + in.scale.p2 > UINT8_MAX) {
        // Compiled for int16_t only; with uint8_t a sum such as 200 + 60 = 260 ends in invalid.
        if constexpr (sizeof(Sum) > 1) return sgmBasicAggregateMT(pool, in, sums);
        return Status::invalid;
    }
    if (pool) {
        SgmPaths paths(in.costs, in.guide, in.region, in.scale);
        return sgmAggregateCostsVariantMT2(pool, paths, sums, [](int) {});
    }
    // The inner parentheses keep the commas of the template arguments from splitting the macro's
    // argument.
    TOV_TRY((sgmPath<1, 0, Sum>(pool, in, sums)));
    write(in.region, sums, folder);
    return Status::ok;
}

template Status sgmAggregateDebugDump(QcvParallelPool*, const PathInput&, const CostVolume<uint8_t>&,
                                      const char*);
template Status sgmAggregateDebugDump(QcvParallelPool*, const PathInput&, const CostVolume<int16_t>&,
                                      const char*);

}  // namespace tov
