// Draws for the fits that try many small samples of the matches.
#pragma once

#include <algorithm>
#include <cstdint>

namespace tov {

/// `count` distinct numbers below `from`, in ascending order, for `count` <= `from`. The draws of a run all
/// come from one `state`, which begins as kFirstDraw: a picture's depth must not be a matter of luck.
inline void drawDistinctSorted(int* sorted, int count, int from, uint64_t& state) {
    for (int k = 0; k < count; ++k) {
        state = (state & UINT32_MAX) * 4164903690u + (state >> 32);
        int r = static_cast<int>((state & UINT32_MAX) >> 3) % (from - k);
        int place = 0;
        while (place < k && sorted[place] <= r) ++place, ++r;
        std::copy_backward(sorted + place, sorted + k, sorted + k + 1);
        sorted[place] = r;
    }
}
constexpr uint64_t kFirstDraw = UINT64_MAX;

}  // namespace tov
