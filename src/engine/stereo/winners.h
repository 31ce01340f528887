// The disparity with the smallest cost in each view, by the type of the costs.
#pragma once

#include "engine/postproc/left_right.h"
#include "engine/postproc/winner.h"

namespace tov {

/// The whole disparities that win in row y of summed costs, and how clearly they do. Outside `region`
/// disparities get Invalid::outsideRegion and uniqueness 0.
template <class Sum>
void sgmWinners(const CostVolume<Sum>& sums, const Region& region, int minDisp, int y, int16_t* disparity,
                uint16_t* uniqueness) {
    const Range span = region.span(y);
    const int16_t outside = invalidCode(minDisp, Invalid::outsideRegion);
    for (int x = 0; x < region.width; ++x) {
        if (!span.contains(x)) {
            disparity[x] = outside;
            uniqueness[x] = 0;
            continue;
        }
        const Winner<Sum> winner = pickWinner<Sum>(sums.at(x, y), sums.dispCount);
        disparity[x] = static_cast<int16_t>((minDisp + sums.dispCount - 1 - winner.index) * 16);
        uniqueness[x] = uniquenessQ14(winner);
    }
}
/// By region, and by the widths of paths and sums: 16 bits hold sums of either.
inline constexpr auto& sgmSpanWinnerSumU8 = sgmWinners<uint8_t>;
inline constexpr auto& sgmSpanWinnerSumU16 = sgmWinners<int16_t>;
inline constexpr auto& sgmSpanWinnerS16 = sgmWinners<int16_t>;
inline constexpr auto& sgmFullWinnerSumU8 = sgmWinners<uint8_t>;
inline constexpr auto& sgmFullWinnerSumU16 = sgmWinners<int16_t>;
inline constexpr auto& sgmFullWinnerS16 = sgmWinners<int16_t>;

/// The right view's, of one row and of all.
inline constexpr auto& rightDisparityWtaS16 = rightDisparityWta<int16_t>;
inline constexpr auto& rightDisparityWtaU32 = rightDisparityWta<uint32_t>;
inline constexpr auto& rightDisparityWtaImageU8MT = rightDisparityMT<uint8_t>;
inline constexpr auto& rightDisparityWtaImageS16MT = rightDisparityMT<int16_t>;
inline constexpr auto& rightDisparityWtaImageU32MT = rightDisparityMT<uint32_t>;

}  // namespace tov
