/*
 * Sums path costs over the image with SgmPaths and, when run without a pool, prints the sums as
 * text into a file in the given folder, for sums of either type.
 */
#include "engine/stereo/sgm_dump.h"

#include <cstdio>

namespace tov {
namespace {

template <class Sum>
void write(const Region& region, const CostVolume<Sum>& sums, const char* folder) {
    // A path that doesn't fit into 512 bytes with its terminator, or a file that can't be opened,
    // ends the dump quietly: the caller still gets Status::ok.
    char path[512];
    const int length = std::snprintf(path, sizeof path, "%s/a_aggcost_volume_true.txt", folder);
    if (length < 0 || length >= static_cast<int>(sizeof path)) return;
    std::FILE* const file = std::fopen(path, "w");
    if (!file) return;
    for (int y = 0; y < region.height; ++y) {
        // An image row becomes one line with dispCount numbers for each pixel of its span, so
        // lines differ in length where spans do, and an empty span leaves an empty line.
        const Range span = region.span(y);
        for (int x = span.begin; x < span.end; ++x) {
            for (int i = 0; i < sums.dispCount; ++i) std::fprintf(file, "%d ", int{sums.at(x, y)[i]});
        }
        std::fputc('\n', file);
    }
    std::fclose(file);
}

}  // namespace

template <class Sum>
Status sgmAggregateDebugDump(QcvParallelPool* pool, const SgmPaths& paths, const Region& region,
                             const CostVolume<Sum>& sums, const char* folder) {
    if (pool) return sgmAggregateCostsVariantMT2(pool, paths, region.height, sums, [](int) {});
    const Buf<uint8_t> memory = Buf<uint8_t>::zeroed(paths.horizontalScratch());
    if (!memory) return Status::noMemory;
    for (int y = 0; y < region.height; ++y) paths.fromLeft(y, sums, memory.data());
    write(region, sums, folder);
    return Status::ok;
}

template Status sgmAggregateDebugDump(QcvParallelPool*, const SgmPaths&, const Region&,
                                      const CostVolume<uint8_t>&, const char*);
template Status sgmAggregateDebugDump(QcvParallelPool*, const SgmPaths&, const Region&,
                                      const CostVolume<int16_t>&, const char*);

}  // namespace tov
