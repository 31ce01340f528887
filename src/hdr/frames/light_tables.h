// Between 8-bit or 10-bit pixel values, which are encoded as in sRGB, and 12-bit linear light.
#pragma once

#include <array>
#include <cstdint>

namespace tov {

struct HdrLightTables {
    std::array<uint16_t, 256> KME_Degamma_Table;     ///< linear light, 0 to 4095, of an 8-bit value
    std::array<uint16_t, 1024> KME_Degamma_Table10;  ///< of a 10-bit value
    std::array<uint8_t, 4096> KME_Gamma_Table8;      ///< the 8-bit value of linear light
};

/// Worked out at the first call; any thread may call.
const HdrLightTables& hdrLightTables();

}  // namespace tov
