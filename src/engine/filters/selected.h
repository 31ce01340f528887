// The pixels that a mask selects: what all masked filters loop over.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "base/plane.h"
#include "imgproc/parallel/bands.h"

namespace tov {

/// The first position from `x` on where the mask isn't 0, or `end`. Masks are mostly empty.
inline int nextSelected(const uint8_t* mask, int x, int end) {
    uint64_t eight = 0;
    for (; x + 8 <= end; x += 8) {
        std::memcpy(&eight, mask + x, sizeof eight);
        if (eight != 0) break;
    }
    while (x < end && mask[x] == 0) ++x;
    return x;
}

/// Calls write(x, y) for the pixels that `mask`, reduced by 2^shift, selects among the rows [first, end) and
/// the columns [left, right).
template <class Write>
void forSelected(Plane<const uint8_t> mask, int shift, int first, int end, int left, int right, Write write) {
    const int maskEnd = (right + (1 << shift) - 1) >> shift;
    for (int y = first; y < end; ++y) {
        const uint8_t* const row = mask.row(y >> shift);
        for (int i = left >> shift; (i = nextSelected(row, i, maskEnd)) < maskEnd; ++i) {
            const int stop = std::min((i + 1) << shift, right);
            for (int x = std::max(i << shift, left); x < stop; ++x) write(x, y);
        }
    }
}

/// Runs body(first, end) in bands over the rows whose windows lie inside the image.
template <class Body>
void forInnerRows(QcvParallelPool* pool, int height, int radius, int count, Body&& body) {
    forBands(pool, height, bands(count, count),
             [&](int first, int end, int) { body(std::max(first, radius), std::min(end, height - radius)); });
}

}  // namespace tov
