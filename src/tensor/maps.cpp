/*
 * Reads evenly spaced pixels of a row that may reach beyond the plane. The output is cut into what
 * lies left of the input, inside and right of it, so that the copy in the middle needs no test for
 * each pixel.
 */
#include "tensor/maps.h"

#include <algorithm>
#include <cstring>

namespace tov {
namespace {

/// How many of x, x + step, ... lie below `end`.
int stepsBelow(int end, int x, int step) {
    if (x >= end) return 0;
    return step == 1 ? end - x : (end - x + step - 1) / step;
}

// kStep 0 stands for a step known only at run time; a constant one spares the loop the general
// multiplication.
template <int kStep>
void pick(const float* __restrict in, int step, int n, float* __restrict out) {
    for (int i = 0; i < n; ++i) out[i] = in[static_cast<ptrdiff_t>(i) * (kStep ? kStep : step)];
}

}  // namespace

void gatherRow(const Maps<const float>& plane, const Window& window, int x, int y, int step, int n,
               float* out) {
    const bool inside = y >= 0 && y < plane.height;
    if (!inside && !window.repeatEdge) {
        std::fill_n(out, n, window.outside);
        return;
    }
    const float* const row = plane.row(0, std::clamp(y, 0, plane.height - 1));
    // With x = -3, step 2, width 4 and n = 5, the columns are -3, -1, 1, 3, 5: `first` is 2 and
    // `end` is 4.
    const int first = std::min(n, stepsBelow(0, x, step));
    const int end = std::min(n, stepsBelow(plane.width, x, step));
    std::fill_n(out, first, window.repeatEdge ? row[0] : window.outside);
    const float* const in = row + x + static_cast<ptrdiff_t>(first) * step;
    if (step == 1) {
        std::memcpy(out + first, in, static_cast<size_t>(end - first) * sizeof(float));
    } else if (step == 2) {
        pick<2>(in, 2, end - first, out + first);
    } else {
        pick<0>(in, step, end - first, out + first);
    }
    std::fill_n(out + end, n - end, window.repeatEdge ? row[plane.width - 1] : window.outside);
}

}  // namespace tov
