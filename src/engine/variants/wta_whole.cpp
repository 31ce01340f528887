/*
 * Picks the cheapest disparity of each pixel from a cost volume and stores it in 1/16 pixel, with
 * a measure of how clearly it won. Bands of rows run in parallel, and each writes only its own
 * rows of the two maps. Too many disparities are refused before anything is written.
 */
#include "engine/variants/wta_whole.h"

#include <algorithm>
#include <limits>

#include "engine/postproc/spans.h"
#include "engine/postproc/winner.h"

namespace tov {

template <class T>
Status wtaWhole(QcvParallelPool* pool, const CostVolume<const T>& costs, DisparityMap16 disparity,
                Plane<uint16_t> confidence, const Region& region, int minDisp) {
    if (costs.dispCount > kMostDisparities) return Status::invalid;
    const int16_t outside = invalidCode(minDisp, Invalid::outsideRegion);
    // Index 0 holds the largest disparity: with 64 from 0 on, index 53 means 63 - 53 = 10 and is
    // stored as 160.
    const int largest = minDisp + costs.dispCount - 1;
    forBands(pool, region.height, splitRowsByWork(region), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            int16_t* const out = disparity.row(y);
            uint16_t* const sure = confidence.row(y);
            // The whole row is preset first, so pixels outside the span keep the code and
            // confidence 0.
            std::fill_n(out, region.width, outside);
            std::fill_n(sure, region.width, uint16_t{0});
            const Range span = region.span(y);
            for (int x = span.begin; x < span.end; ++x) {
                const Winner<T> w = pickWinner(costs.at(x, y), costs.dispCount);
                // If even the best cost is the type's maximum, no disparity won. Index -1 then
                // gives largest + 1, one step above the searched range: 1024 in the example with
                // 64.
                const int index = w.best == std::numeric_limits<T>::max() ? -1 : w.index;
                out[x] = static_cast<int16_t>((largest - index) * 16);
                sure[x] = w.best > 0 ? uniquenessQ14(w) : uint16_t{0};
            }
        }
    });
    return Status::ok;
}

template Status wtaWhole(QcvParallelPool*, const CostVolume<const uint8_t>&, Plane<int16_t>, Plane<uint16_t>,
                         const Region&, int);
template Status wtaWhole(QcvParallelPool*, const CostVolume<const int16_t>&, Plane<int16_t>, Plane<uint16_t>,
                         const Region&, int);
template Status wtaWhole(QcvParallelPool*, const CostVolume<const uint32_t>&, Plane<int16_t>, Plane<uint16_t>,
                         const Region&, int);

}  // namespace tov
