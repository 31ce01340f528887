// Brings rows of a coarse plane to two or four times as many values, and to the rows in between.
#pragma once

#include <algorithm>
#include <cstdint>

#include "base/plane.h"

namespace tov {

/// What lies `part` of `Factor` steps from a to b, each half rounded down.
template <int Factor>
constexpr int16_t between(int a, int b, int part) {
    static_assert(Factor == 2 || Factor == 4);
    const int middle = (a + b) >> 1;
    const int steps = part * 4 / Factor;
    return static_cast<int16_t>(steps == 0   ? a
                                : steps == 1 ? (middle + a) >> 1
                                : steps == 2 ? middle
                                             : (middle + b) >> 1);
}

/// Writes Factor values for each of `count`; behind the last one they repeat.
template <int Factor>
void upSampleRow(const int16_t* src, int count, int16_t* dst) {
    for (int i = 0; i < count; ++i, dst += Factor)
        for (int part = 0; part < Factor; ++part)
            dst[part] = between<Factor>(src[i], src[std::min(i + 1, count - 1)], part);
}

/// Row `y` of the plane when it is up-sampled both ways; y / Factor and, unless that is exact, the row below
/// it exist. `out` has room for the row.
template <int Factor>
const int16_t* upSampledRow(Plane<const int16_t> plane, int y, int16_t* out) {
    const int part = y % Factor;
    upSampleRow<Factor>(plane.row(y / Factor), plane.width, out);
    if (part == 0) return out;
    const int16_t* const below = plane.row(y / Factor + 1);
    for (int i = 0; i < plane.width; ++i)
        for (int k = 0; k < Factor; ++k) {
            int16_t& value = out[Factor * i + k];
            const int16_t next = between<Factor>(below[i], below[std::min(i + 1, plane.width - 1)], k);
            value = between<Factor>(value, next, part);
        }
    return out;
}

}  // namespace tov
