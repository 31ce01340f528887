// Boxes with scores, as detection layers leave them: sorted, and thinned out where they overlap.
#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>

namespace tov {

struct Box {
    float x1, y1, x2, y2;
};

/// Sorts lo..hi by falling score; `swap(i, j)` exchanges two entries with all that belongs to them. How it
/// divides the range decides the order of equal scores, and with it which of two boxes stays.
template <class Swap>
void sortByScore(const float* scores, int lo, int hi, Swap swap) {
    while (lo < hi) {
        const float pivot = scores[(static_cast<int64_t>(lo) + hi) / 2];
        int i = lo, j = hi;
        while (i <= j) {
            while (scores[i] > pivot) ++i;
            while (scores[j] < pivot) --j;
            if (i <= j) swap(i++, j--);
        }
        // The smaller part by recursion keeps the stack low.
        if (j - lo < hi - i) {
            sortByScore(scores, lo, j, swap);
            lo = i;
        } else {
            sortByScore(scores, i, hi, swap);
            hi = j;
        }
    }
}

/// The part of their union that two boxes share. `pixel` is 1 where a box includes its last pixel, else 0.
inline float overlap(const Box& a, const Box& b, float pixel) {
    if (a.x1 > b.x2 || a.x2 < b.x1 || a.y1 > b.y2 || a.y2 < b.y1) return 0;
    const auto area = [=](const Box& c) { return (c.x2 - c.x1 + pixel) * (c.y2 - c.y1 + pixel); };
    const float shared = std::max(std::min(a.x2, b.x2) - std::max(a.x1, b.x1) + pixel, 0.0f) *
                         std::max(std::min(a.y2, b.y2) - std::max(a.y1, b.y1) + pixel, 0.0f);
    return shared / (area(a) + area(b) - shared);
}

/// Goes through `n` sorted boxes and writes to `kept` the numbers of those that overlap none kept before by
/// more than `most`. Returns how many.
inline int thinOut(const Box* boxes, int n, float most, float pixel, int* kept) {
    int count = 0;
    for (int i = 0; i < n; ++i) {
        const bool covered =
            std::any_of(kept, kept + count, [&](int k) { return overlap(boxes[i], boxes[k], pixel) > most; });
        if (!covered) kept[count++] = i;
    }
    return count;
}

}  // namespace tov
