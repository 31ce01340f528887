// Samples for the fits that try many of them.
#pragma once

#include <algorithm>

#include "base/draw.h"

namespace tov {

/// `count` distinct numbers below `from`, in ascending order, for `count` <= `from`.
inline void drawDistinctSorted(int* sorted, int count, int from, Draw& draw) {
    for (int k = 0; k < count; ++k) {
        int r = draw.below(from - k), place = 0;
        while (place < k && sorted[place] <= r) ++place, ++r;
        std::copy_backward(sorted + place, sorted + k, sorted + k + 1);
        sorted[place] = r;
    }
}

}  // namespace tov
