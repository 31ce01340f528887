#include "face/root.h"

#include <array>
#include <bit>

namespace {

/// Sixteen times the root of each index, rounded down.
constexpr auto kfSquareRootTable = [] {
    std::array<uint8_t, 256> table{};
    for (int i = 0, root = 0; i < 256; ++i) {
        while ((root + 1) * (root + 1) <= 256 * i) ++root;
        table[static_cast<size_t>(i)] = static_cast<uint8_t>(root);
    }
    return table;
}();

}  // namespace

int32_t kffastSqrt(int32_t value) {
    if (value < 0) return -1;
    // An even shift that leaves 7 or 8 bits: half of it comes back behind the root.
    const int bits = std::bit_width(static_cast<uint32_t>(value));
    const int half = bits > 8 ? (bits - 7) / 2 : 0;
    return (kfSquareRootTable[static_cast<size_t>(value >> 2 * half)] << half) >> 4;
}
