// Tells whether two places in two pictures look alike, whatever their brightness.
#pragma once

#include <array>
#include <cstdint>

#include "base/plane.h"

namespace tov {

/// Bit k % 64 of word k / 64 answers test k: is the mean of the 7 x 7 pixels around the first place above the
/// one around the second?
using PatchDescriptor = std::array<uint64_t, 4>;

/// Of the 33 x 33 pixels around (x, y); edge pixels repeat outside.
PatchDescriptor KME_ExtractBriefDescriptor(Plane<const uint8_t> image, int x, int y);

/// The number of answers that differ, 0 to 256.
int KME_GetHammingDist(const PatchDescriptor& a, const PatchDescriptor& b);

}  // namespace tov
