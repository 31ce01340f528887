// The matcher's names for smoothing and other small work on 3 x 3 pixels that is done elsewhere.
#pragma once

#include "engine/filters/morphology.h"
#include "mat/smooth.h"

namespace tov {

inline constexpr auto& boxMean3x3MT = mean3x3Band;
inline constexpr auto& pyrDownMT2 = pyramidDownC3;
inline constexpr auto& dilate3x3MT = dilate3x3;
inline constexpr auto& erode3x3MT = erode3x3;

}  // namespace tov
