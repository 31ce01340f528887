/*
 * Writes the 5 x 5 median of src to dst at pixels selected by a mask, band by band.
 */
#include "engine/variants/masked_median_5x5.h"

#include "engine/filters/selected.h"
#include "engine/filters/window_histogram.h"

namespace tov {

void maskedMedian5x5HalfRes(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                            Plane<const uint8_t> mask) {
    constexpr int kRadius = 2;
    forInnerRows(pool, src.height, kRadius, 16, [&](int first, int end) {
        // Each band has a window of its own, so none is shared between threads.
        WindowHistogram window(src, kRadius);
        forSelected(mask, 1, first, end, kRadius, src.width - kRadius,
                    [&](int x, int y) { dst.at(x, y) = windowHistogramMedian(window, x, y); });
    });
}

}  // namespace tov
