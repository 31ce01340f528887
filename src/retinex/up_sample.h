// Brings rows of a coarse plane to two or four times as many values, and to the rows in between.
#pragma once

#include <algorithm>
#include <cstdint>

#include "base/plane.h"

namespace tov {

/// What lies `part` of `Factor` steps from a to b, each half rounded down.
template <int Factor>
constexpr int16_t between(int a, int b, int part) {
    static_assert(Factor == 1 || Factor == 2 || Factor == 4);
    const int middle = (a + b) >> 1;
    const int steps = part * 4 / Factor;
    return static_cast<int16_t>(steps == 0   ? a
                                : steps == 1 ? (middle + a) >> 1
                                : steps == 2 ? middle
                                             : (middle + b) >> 1);
}

/// Writes Factor values for each of `count`, `Step` apart; behind the last one they repeat.
template <int Factor, int Step = 1>
void upSampleRow(const int16_t* src, int count, int16_t* dst) {
    for (int i = 0; i < count; ++i, dst += Step * Factor)
        for (int part = 0; part < Factor; ++part)
            dst[Step * part] = between<Factor>(src[i], src[std::min(i + 1, count - 1)], part);
}

/// The same for two planes, whose values alternate in `dst`.
template <int Factor>
void upSamplePairs(const int16_t* mean, const int16_t* variance, int count, int16_t* dst) {
    upSampleRow<Factor, 2>(mean, count, dst);
    upSampleRow<Factor, 2>(variance, count, dst + 1);
}

/// The row half-way between two, rounded down.
inline void averageRows(const int16_t* a, const int16_t* b, int count, int16_t* dst) {
    for (int i = 0; i < count; ++i) dst[i] = between<2>(a[i], b[i], 1);
}

// By the size of the blocks that the values stand for; the result has one for 2 x 2 pixels.
inline constexpr auto& KDL_UpSample_8X8 = upSampleRow<4>;
inline constexpr auto& KDL_UpSample_4X4 = upSampleRow<2>;
inline constexpr auto& kdlMeanUpSample_8X8 = upSampleRow<4>;
inline constexpr auto& kdlMeanUpSample_4X4 = upSampleRow<2>;
inline constexpr auto& kdlMeanVarUpSample_8X8 = upSamplePairs<4>;
inline constexpr auto& kdlMeanVarUpSample_4X4 = upSamplePairs<2>;
inline constexpr auto& kdlMeanVarUpSample_2X2 = upSamplePairs<1>;
inline constexpr auto& kdlMeanUpSample_Interp_8X8 = averageRows;
inline void KDL_UpSample_Interp_New_8X8(const int16_t* a, const int16_t* b, int16_t* dst, int count) {
    averageRows(a, b, count, dst);
}
inline void kdlMeanVarUpSample_Interp_8X8(const int16_t* a, const int16_t* b, int pairs, int16_t* dst) {
    averageRows(a, b, 2 * pairs, dst);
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
