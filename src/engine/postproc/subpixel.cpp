#include "engine/postproc/subpixel.h"

#include "engine/postproc/spans.h"

namespace tov {
namespace {

template <class T>
int16_t refine(int disparity, const T* costs, int dispCount, int minDisp) {
    const int i = std::clamp(minDisp + dispCount - 1 - (disparity >> 4), 0, dispCount - 1);
    const int offset =
        subpixelOffset(costs[std::max(i - 1, 0)], costs[i], costs[std::min(i + 1, dispCount - 1)]);
    return static_cast<int16_t>(addSubpixel(disparity, offset));
}

}  // namespace

template <class T>
void subpixelRefineMT(QcvParallelPool* pool, Plane<int16_t> disparity, Plane<int16_t> disparity2,
                      const CostVolume<const T>& costs, const Region& region, int minDisp) {
    forBands(pool, region.height, rowBands(region), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const Range span = region.span(y);
            for (int x = span.begin; x < span.end; ++x) {
                int16_t &one = disparity.at(x, y), &two = disparity2.at(x, y);
                if (one < 16 * minDisp) continue;
                const bool same = one == two;
                const T* const at = costs.at(x, y);
                one = refine(one, at, costs.dispCount, minDisp);
                if (two >= 16 * minDisp) two = same ? one : refine(two, at, costs.dispCount, minDisp);
            }
        }
    });
}

template void subpixelRefineMT<uint8_t>(QcvParallelPool*, Plane<int16_t>, Plane<int16_t>,
                                        const CostVolume<const uint8_t>&, const Region&, int);
template void subpixelRefineMT<uint16_t>(QcvParallelPool*, Plane<int16_t>, Plane<int16_t>,
                                         const CostVolume<const uint16_t>&, const Region&, int);
template void subpixelRefineMT<uint32_t>(QcvParallelPool*, Plane<int16_t>, Plane<int16_t>,
                                         const CostVolume<const uint32_t>&, const Region&, int);

}  // namespace tov
