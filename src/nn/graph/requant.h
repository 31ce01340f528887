// Integer arithmetic of the 8- and 16-bit operators: sums in 64 bits, brought back to the output's scale by a
// multiplier and a shift.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

namespace tov::nn {

/// v / 2^shift, halves rounded up. Shifts beyond 62 leave nothing.
constexpr int64_t roundedShift(int64_t v, uint32_t shift) {
    if (shift == 0) return v;
    if (shift > 62) return 0;
    // Adding the half first could overflow.
    return (v >> shift) + ((v >> (shift - 1)) & 1);
}

/// a b modulo 2^64: factors come from files, and their product may be anything.
constexpr int64_t product(int64_t a, int64_t b) {
    return static_cast<int64_t>(static_cast<uint64_t>(a) * static_cast<uint64_t>(b));
}

/// The nearest value that T, uint8_t or uint16_t, holds.
template <class T>
constexpr T saturate(int64_t v) {
    return static_cast<T>(std::clamp<int64_t>(v, 0, std::numeric_limits<T>::max()));
}

/// sum multiplier / 2^shift + zero, as an element of the output.
template <class T>
constexpr T requant(int64_t sum, int32_t multiplier, uint32_t shift, int32_t zero) {
    return saturate<T>(roundedShift(product(sum, multiplier), shift) + zero);
}

}  // namespace tov::nn
