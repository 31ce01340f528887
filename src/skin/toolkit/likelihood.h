// How much a colour looks like skin.
#pragma once

#include <cstdint>

namespace tov {

/// For each of 16 bands of luma 128 x 128 cells of chroma, 0 to 255; see skinAt. Made at the first call.
const uint8_t* kseSkinLikelihoodTable();

inline uint8_t skinAt(const uint8_t* table, int y, int u, int v) {
    return table[y >> 4 << 14 | u >> 1 << 7 | v >> 1];
}

/// From here on a colour counts as skin, and as surely skin.
inline constexpr int kSkin = 193, kSureSkin = 225;

}  // namespace tov
