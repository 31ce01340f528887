// Finds the points of light that become discs when they are out of focus.
#pragma once

#include "engine/refocus/refocus_object.h"

namespace tov {

/// Fills shineMap: 0 for ordinary pixels, up to shineThreshold for lights. Large or ragged bright areas are
/// removed from it, or, for methods 1 and 2, marked in largeShineMap. With enhanceColorSpotLevel 2 every
/// small light gets its strongest colour in workChroma.
Status preprocessShineSpots(RefocusObject& refocus);

// Its steps, for pictures of any size.

/// What lights are looked for in, and by which of the settings.
struct ShineInput {
    QcvParallelPool* pool;
    Plane<const uint8_t> luma;
    Plane<const ChromaPair> chroma;  ///< of half its size
    const RefocusSettings& settings;
    int32_t largeShineLevel;
    float largeShineAreaRatio;
};

/// The map and, by the settings, one of the steps below it. All planes have the size of the luma.
Status detectShineSpots(const ShineInput& input, Plane<uint8_t> shine, Plane<uint8_t> marks);

/// 0 for ordinary pixels, up to shineThreshold for lights.
Status makeShineMap(const ShineInput& input, Plane<uint8_t> shine);
/// Keeps shine only in small round lights inside small bright areas.
Status removeLargeShineAreas(const ShineInput& input, Plane<uint8_t> shine);
/// Marks what isn't a small round light with 128, everything else with 0.
Status markLargeShineAreas(const ShineInput& input, Plane<const uint8_t> shine, Plane<uint8_t> marks);

}  // namespace tov
