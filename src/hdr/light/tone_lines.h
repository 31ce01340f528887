// One row of the merged picture becomes one row of the finished one.
#pragma once

#include <array>
#include <cstdint>

namespace tov {

/// Luma through the gain of its pixel and a table, chroma through a table alone: 14 bits in, 8 out.
struct ToneTables {
    const uint8_t* luma;
    std::array<const uint8_t*, 2> chroma;  ///< of the first and second kind, as they are stored
};

/// `count` samples, `step` elements from one to the next in both rows.
void toneLuma(const uint16_t* src, uint8_t* dst, int step, int count, const uint16_t* gain,
              const uint8_t* table);
void toneChroma(const uint16_t* src, uint8_t* dst, int step, int count, const uint8_t* table);

}  // namespace tov
