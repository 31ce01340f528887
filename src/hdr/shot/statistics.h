// What frames measure: histograms, means of blocks, exposure values.
#pragma once

#include <cstdint>

#include "base/plane.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {

/// One of 64 pixels stands for all.
inline constexpr int kSampleStep = 8, kStatBlock = 32;

/// 880.64 / the mean light: large for dark frames. Black ones get `black`.
double exposureValue(const uint32_t* histogram, const uint16_t* light, double pixels, double black,
                     double most);
/// The same to order the frames of a shot by, which tells the darkest ones apart, too.
double comparableExposure(const uint32_t* histogram, const uint16_t* light, double pixels);

/// The first level from below, and from above, where more than `few` pixels have been met; 0 when there are
/// fewer.
int shadowLevel(const uint32_t* histogram, int64_t few);
int highlightLevel(const uint32_t* histogram, int64_t few);

}  // namespace tov
