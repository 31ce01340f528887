// Square roots for the normalisation of windows.
#pragma once

#include <cmath>
#include <cstdint>

#include "tovalin/faces.h"

namespace tov {

/// Rounded down. The square of the result and of its successor may not fit 64 bits, so both are compared as
/// quotients.
inline uint32_t exactRoot(uint64_t value) {
    if (value == 0) return 0;
    auto root = static_cast<uint64_t>(std::sqrt(static_cast<double>(value)));
    while (root > value / root) --root;
    while (root + 1 <= value / (root + 1)) ++root;
    return static_cast<uint32_t>(root);
}

/// 2^28 over the root of a variance; 0 for a flat window. Most windows get by with the quick root.
inline int32_t inverseDeviation(uint64_t variance) {
    const int64_t root = variance >> 31 ? exactRoot(variance) : kffastSqrt(static_cast<int32_t>(variance));
    return root > 0 ? static_cast<int32_t>((int64_t{1} << 28) / root) : 0;
}

}  // namespace tov
