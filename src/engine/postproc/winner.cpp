#include "engine/postproc/winner.h"

#include "engine/postproc/spans.h"

namespace tov {

template <class T>
void wtaUniquenessMT(QcvParallelPool* pool, const CostVolume<const T>& costs, Plane<int16_t> disparity,
                     Plane<uint16_t> uniqueness, const Region& region, int minDisp) {
    const int16_t outside = invalidCode(minDisp, Invalid::outsideRegion);
    const int largest = minDisp + costs.dispCount - 1;
    forBands(pool, region.height, rowBands(region), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            int16_t* const out = disparity.row(y);
            uint16_t* const unique = uniqueness.row(y);
            const Range span = region.span(y);
            std::fill_n(out, region.width, outside);
            std::fill_n(unique, region.width, uint16_t{0});
            for (int x = span.begin; x < span.end; ++x) {
                const Winner<T> w = pickWinner(costs.at(x, y), costs.dispCount);
                const int index = w.best == std::numeric_limits<T>::max() ? -1 : w.index;
                out[x] = static_cast<int16_t>((largest - index) * 16);
                unique[x] = uniquenessQ14(w);
            }
        }
    });
}

template void wtaUniquenessMT<uint8_t>(QcvParallelPool*, const CostVolume<const uint8_t>&, Plane<int16_t>,
                                       Plane<uint16_t>, const Region&, int);
template void wtaUniquenessMT<int16_t>(QcvParallelPool*, const CostVolume<const int16_t>&, Plane<int16_t>,
                                       Plane<uint16_t>, const Region&, int);
template void wtaUniquenessMT<uint32_t>(QcvParallelPool*, const CostVolume<const uint32_t>&, Plane<int16_t>,
                                        Plane<uint16_t>, const Region&, int);

}  // namespace tov
