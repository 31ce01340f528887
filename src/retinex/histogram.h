// The levels of a picture, and what their distribution says about its light.
#pragma once

#include <array>
#include <cstdint>

#include "retinex/light_image.h"

namespace tov {

using LightHistogram = std::array<int64_t, 256>;

/// Of the means of 4 or 8 pixels beside each other, in every fourth or eighth row.
LightHistogram kdlSampleSceneLuminance(const LightImage& image);

/// Of the blue, green and red values of at most 320 pixels in either direction.
Status colourHistogram(const LightImage& image, LightHistogram& histogram);

/// 100, or up to 200 for a scene with two strong peaks: the further apart its dark and its bright one, the
/// more.
int peakSpread(const LightHistogram& histogram);

int64_t countOf(const LightHistogram& histogram);

/// The first level from the dark end, or the last one from the bright end, beyond which more than `few` lie;
/// `none` when there is no such level.
int darkEnd(const LightHistogram& histogram, int64_t few, int none);
int brightEnd(const LightHistogram& histogram, int64_t few, int none);

}  // namespace tov
