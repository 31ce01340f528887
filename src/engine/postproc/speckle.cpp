#include "engine/postproc/speckle.h"

#include <algorithm>

#include "engine/postproc/islands.h"

namespace tov {

Status speckleFilterMT2(QcvParallelPool* pool, DisparityMap16 disparity, const Region& region,
                        const SpeckleRule& rule, const SpeckleGate& gate) {
    Islands islands(disparity, 16 * rule.minDisp, rule.maxDiff);
    if (!islands) return Status::noMemory;
    islands.find(pool, !pool);
    const int16_t code = invalidCode(rule.minDisp, Invalid::speckle);
    forBands(pool, region.height, bands(4), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            int16_t* const row = disparity.row(y);
            const uint8_t* const closed = gate.image ? gate.image.row(y) : nullptr;
            const Range span = region.span(y);
            islands.forSmall(y, rule.maxSize, [&](int begin, int stop) {
                for (int x = std::max(begin, span.begin); x < std::min(stop, span.end); ++x) {
                    if (!closed || closed[x] < gate.threshold) row[x] = code;
                }
            });
        }
    });
    return Status::ok;
}

Status speckleFilter(QcvParallelPool* pool, DisparityMap16 disparity, const Region& region,
                     const SpeckleRule& rule, const Margins& margins) {
    Islands islands(disparity, 16 * rule.minDisp, rule.maxDiff);
    if (!islands) return Status::noMemory;
    islands.find(pool);
    const int16_t code = invalidCode(rule.minDisp, Invalid::speckle);
    forEachRow(pool, region.height, [&](int y) {
        int16_t* const row = disparity.row(y);
        const Range span = region.span(y);
        const bool whole = !region.rowSpans && (y < margins.top || y >= region.height - margins.bottom);
        const int left = whole ? span.end : span.begin + margins.left, right = span.end - margins.right;
        islands.forSmall(y, rule.maxSize, [&](int begin, int end) {
            for (int x = std::max(begin, span.begin); x < std::min(end, span.end); ++x) {
                if (x < left || x >= right) row[x] = code;
            }
        });
    });
    return Status::ok;
}

}  // namespace tov
