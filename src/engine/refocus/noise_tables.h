// Fixed random numbers, from which grain is drawn row by row.
#pragma once

#include <array>
#include <cstdint>

namespace tov {

/// Evenly spread over 0 to 32766: decides which pixels get grain.
const std::array<int16_t, 32768>& noiseAcceptTable();
/// Evenly spread over 0 to 4095: decides which grain they get.
const std::array<uint16_t, 8192>& noiseIndexTable();

}  // namespace tov
