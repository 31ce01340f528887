#pragma once

#include <array>
#include <cstdint>

namespace tov {

/// From a chroma value with four more bits, 0 to 4095, to 8 bits. Moves it away from grey by up to `percent`
/// of the distance, or towards it for a negative one; half-way colours move the most.
using SaturationTable = std::array<uint8_t, 4096>;
SaturationTable hdrSaturationTable(int64_t percent);

}  // namespace tov
