/*
 * Shifts whole disparities by a fraction that comes from the cost at the disparity and at its two
 * neighbours in the search range. Both maps are changed in place, row by row in parallel bands,
 * and only inside the region's spans. The costs of a pixel must run from the largest disparity
 * down to the smallest, as refined() turns a disparity back into an index on that basis.
 */
#include "engine/variants/subpixel_refine.h"

#include <algorithm>

#include "engine/postproc/spans.h"
#include "engine/postproc/subpixel.h"

namespace tov {
namespace {

/// At the ends of the range a cost is its own neighbour.
template <class T>
int16_t refined(int disparity, const T* costs, int dispCount, int minDisp) {
    const int last = dispCount - 1;
    // With 64 disparities from 0 on, 160 means 10 pixels and leads to index 63 - 10 = 53.
    const int i = std::clamp(minDisp + last - (disparity >> 4), 0, last);
    const int offset = subpixelOffset(costs[std::max(i - 1, 0)], costs[i], costs[std::min(i + 1, last)]);
    return static_cast<int16_t>(addSubpixel(disparity, offset));
}

}  // namespace

template <class T>
void subpixelRefine(QcvParallelPool* pool, DisparityMap16 disparity, DisparityMap16 disparity2,
                    const CostVolume<const T>& costs, const Region& region, int minDisp) {
    forBands(pool, region.height, splitRowsByWork(region), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const Range span = region.span(y);
            for (int x = span.begin; x < span.end; ++x) {
                int16_t &one = disparity.at(x, y), &two = disparity2.at(x, y);
                if (one < 16 * minDisp) continue;
                // Has to be compared before `one` is overwritten; afterwards equal pixels would
                // look different and be refined a second time.
                const bool same = one == two;
                const T* const at = costs.at(x, y);
                one = refined(one, at, costs.dispCount, minDisp);
                if (two >= 16 * minDisp) two = same ? one : refined(two, at, costs.dispCount, minDisp);
            }
        }
    });
}

// The template's body is only visible here, so each cost type that callers use needs its own
// instantiation.
template void subpixelRefine(QcvParallelPool*, Plane<int16_t>, Plane<int16_t>,
                             const CostVolume<const uint8_t>&, const Region&, int);
template void subpixelRefine(QcvParallelPool*, Plane<int16_t>, Plane<int16_t>,
                             const CostVolume<const uint16_t>&, const Region&, int);
template void subpixelRefine(QcvParallelPool*, Plane<int16_t>, Plane<int16_t>,
                             const CostVolume<const uint32_t>&, const Region&, int);

}  // namespace tov
