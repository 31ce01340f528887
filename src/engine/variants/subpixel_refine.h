// Moves whole disparities between the searched ones afterwards, when the costs are still at hand: for
// matchers that decide on whole pixels. No stage calls it, since the pipeline's decide in 1/16 pixel at once.
#pragma once

#include "engine/postproc/disparity.h"
#include "tovalin/parallel.h"

namespace tov {

/// Refines the disparities of two maps, of which the second is the first after some passes, by the costs that
/// both come from. Codes stay, and so does what the second map holds where the first has a code.
template <class T>
void subpixelRefine(QcvParallelPool* pool, DisparityMap16 disparity, DisparityMap16 disparity2,
                    const CostVolume<const T>& costs, const Region& region, int minDisp);

/// On whole frames, and on what spans leave of them.
inline constexpr auto& subpixelRefineFullU8MT = subpixelRefine<uint8_t>;
inline constexpr auto& subpixelRefineFullU16MT = subpixelRefine<uint16_t>;
inline constexpr auto& subpixelRefineFullU32MT = subpixelRefine<uint32_t>;
inline constexpr auto& subpixelRefineSpansU8MT = subpixelRefine<uint8_t>;
inline constexpr auto& subpixelRefineSpansU16MT = subpixelRefine<uint16_t>;
inline constexpr auto& subpixelRefineSpansU32MT = subpixelRefine<uint32_t>;

}  // namespace tov
