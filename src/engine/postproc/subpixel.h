// Disparities between two whole ones, from the costs around the best: two lines of equal and opposite slope
// through the three costs meet at the minimum.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>

namespace tov {

/// How far the minimum lies from the best index toward larger disparities, in 1/256 pixel, -128 to 128. The
/// cost before the best belongs to a disparity larger by 1, the one after it to one smaller by 1.
template <class T>
int subpixelOffset(T before, T best, T after) {
    const int64_t slope = int64_t{after} - int64_t{before};
    const int64_t denominator = int64_t{before} + int64_t{after} - 2 * int64_t{best} + std::abs(slope);
    return denominator == 0 ? 0 : static_cast<int>(256 * slope / denominator);
}

/// disparity16 is in 1/16 pixel, the offset in 1/256; rounds up.
constexpr int addSubpixel(int disparity16, int offset) { return (16 * disparity16 + 15 + offset) >> 4; }

}  // namespace tov
