/*
 * Replaces selected pixels by the median of a square window, where each band of rows makes a
 * window of its own; the half-size mask also blends if there is a pool.
 */
#include "engine/filters/masked_median.h"

#include <algorithm>

#include "base/numeric.h"
#include "engine/filters/selected.h"
#include "engine/filters/window_histogram.h"

namespace tov {

void maskedMedian(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                  Plane<const uint8_t> mask, int radius) {
    forInnerRows(pool, src.height, radius, 16, [&](int first, int end) {
        WindowHistogram window(src, radius);
        forSelected(mask, 0, first, end, radius, src.width - radius,
                    [&](int x, int y) { dst.at(x, y) = windowHistogramMedian(window, x, y); });
    });
}

void maskedMedianHalfRes(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                         Plane<const uint8_t> mask, int radius) {
    const int left = roundUp(radius, 2);
    // Radius 2 and width 9 round up to 8, which the minimum cuts back to 7, as the window of
    // column 7 would leave the image.
    const int right = std::min(roundUp(src.width - left, 2), src.width - radius);
    forInnerRows(pool, src.height, radius, 16, [&](int first, int end) {
        WindowHistogram window(src, radius);
        forSelected(mask, 1, first, end, left, right, [&](int x, int y) {
            const int m = mask.at(x >> 1, y >> 1), median = windowHistogramMedian(window, x, y);
            uint8_t& out = dst.at(x, y);
            // With m = 128, an old value of 100 and a median of 200 give (12700 + 25600 + 128) >>
            // 8 = 150.
            out = static_cast<uint8_t>(pool ? ((255 - m) * out + m * median + 128) >> 8 : median);
        });
    });
}

}  // namespace tov
