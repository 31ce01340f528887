// Where the samples of a bilinear resize come from: a table for the columns and one for the rows.
#pragma once

#include <algorithm>
#include <cmath>
#include <type_traits>

#include "base/numeric.h"

namespace tov::nn {

/// An output sample lies between input samples lo and hi, `fraction` of the way from one to the other:
/// a float, or an integer scaled by a power of two.
template <class Fraction>
struct ResizeEntry {
    int32_t lo, hi;
    Fraction fraction;
};
static_assert(sizeof(ResizeEntry<float>) == 12 && sizeof(ResizeEntry<int32_t>) == 12);

/// For `count` outputs from `size` inputs: output i sees input scale i, or scale (i + 0.5) - 0.5 with
/// `centers`. An integer fraction has `bits` bits.
template <class Fraction>
void resizeTable(int size, int count, float scale, bool centers, int bits, ResizeEntry<Fraction>* table) {
    for (int i = 0; i < count; ++i) {
        const float at =
            centers ? scale * (static_cast<float>(i) + 0.5f) - 0.5f : scale * static_cast<float>(i);
        const int32_t below = truncSat<int32_t>(std::floor(at));
        const float fraction = at - static_cast<float>(below);
        // Rounding may put the last sample past the last input.
        table[i].lo = std::clamp(below, 0, size - 1);
        table[i].hi = std::clamp(below + 1, 0, size - 1);
        if constexpr (std::is_floating_point_v<Fraction>) {
            table[i].fraction = fraction;
        } else {
            table[i].fraction = truncSat<Fraction>(std::ldexp(fraction, bits));
        }
    }
}

/// The scale from `size` inputs to `count` outputs. With `corners` the first and last ones coincide.
inline float resizeScale(int size, int count, bool corners) {
    const int inset = corners && count >= 2 ? 1 : 0;
    return static_cast<float>(size - inset) / static_cast<float>(count - inset);
}

inline float interpolate(float a, float b, float fraction) { return a + fraction * (b - a); }
inline int interpolate(int a, int b, int fraction, int bits) {
    return a + static_cast<int>((int64_t{b - a} * fraction) >> bits);
}

}  // namespace tov::nn
