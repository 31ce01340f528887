// What a depth camera beside the pair knows about the main view. Method 4 lets it decide where the pair shows
// no structure, and uses it to find disparities that can't be right.
#pragma once

#include "base/plane.h"
#include "tovalin/types.h"

namespace tov {

struct MatcherPriorRecord;
using MatchingPriorInput = MatcherPriorRecord;  ///< as the matching stage calls it

struct MatcherPriorRecord {
    /// All of one size, which covers the main frame.
    Plane<const uint8_t> depthPlane;       ///< mm / 32; 0 is no depth
    Plane<const uint8_t> confidencePlane;  ///< a multiple of 32 up to 224
    Plane<const uint8_t> secondPlane;      ///< infrared; may be missing

    /// disparity = depthScale / depth + depthOffset, in pixels of the main frame.
    float depthScale = 1000;
    float depthOffset = 0;

    /// From the main camera to the depth camera along the frame's axes, in mm, and the depth camera's focal
    /// length in pixels of the main frame. Without them nobody knows what the depth camera can't see.
    float baselineX = 0, baselineY = 0;
    float focal = 0;

    /// Wrong disparities are looked for where both regions meet, in pixels of the depth plane; null:
    /// everywhere.
    const __tag_rect* regionRects = nullptr;

    /// Faces with the bodies below them, in the main frame.
    const __tag_rect* people = nullptr;
    int peopleCount = 0;
};

}  // namespace tov
