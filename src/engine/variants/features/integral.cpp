/*
 * Builds the sums in bands that run in parallel, each as if the image began with it, then adds
 * what lies above one band after the other, and fills the border last, when the inner sums are
 * final.
 */
#include "engine/variants/features/integral.h"

#include <algorithm>

#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// Sums rows as if the image began with the first of them.
void integralRowsBody(Plane<const uint8_t> image, Plane<uint32_t> sums, int first, int end) {
    for (int y = first; y < end; ++y) {
        const uint8_t* const in = image.row(y);
        uint32_t* __restrict const out = sums.row(y);
        uint32_t sum = 0;
        for (int x = 0; x < image.width; ++x) out[x] = sum += in[x];
        // The row above belongs to another band, which may not have written it yet.
        if (y == first) continue;
        const uint32_t* const above = sums.row(y - 1);
        for (int x = 0; x < image.width; ++x) out[x] += above[x];
    }
}

}  // namespace

Status integralImageBanded(QcvParallelPool* pool, Plane<const uint8_t> image, int border,
                           IntegralImage& result) {
    result = {{}, image.width, image.height, border};
    result.cells = Buf<uint32_t>::alloc(int64_t{result.stride()} * (image.height + 2 * border));
    if (!result.cells) return Status::noMemory;
    const Plane<uint32_t> sums = result.inner();
    constexpr BandRule rule = bands(4);
    forBands(pool, image.height, rule,
             [&](int first, int end, int) { integralRowsBody(image, sums, first, end); });
    // The order matters: the row before a band must already hold its full sum when it is added to
    // the band's rows.
    for (int band = 1; band < rule.count; ++band) {
        const int first = rule.first(image.height, band);
        // With few rows, earlier bands can be empty, and then there is no row before this one.
        if (first == 0) continue;
        const uint32_t* const before = sums.row(first - 1);
        for (int y = first; y < rule.end(image.height, band); ++y) {
            uint32_t* __restrict const row = sums.row(y);
            for (int x = 0; x < sums.width; ++x) row[x] += before[x];
        }
    }
    padIntegralImage(result);
    return Status::ok;
}

void padIntegralImage(IntegralImage& image) {
    const int stride = image.stride(), border = image.border;
    uint32_t* row = image.cells.data();
    row = std::fill_n(row, int64_t{border} * stride, 0u);
    for (int y = 0; y < image.height; ++y, row += stride) {
        std::fill_n(row, border, 0u);
        // Black pixels add nothing, so the last sum goes on: 3, 7, 12 with a border of 2 becomes
        // 0, 0, 3, 7, 12, 12, 12. Below the image whole rows repeat for the same reason.
        std::fill_n(row + border + image.width, border, row[border + image.width - 1]);
    }
    for (int y = 0; y < border; ++y, row += stride) std::copy_n(row - stride, stride, row);
}

}  // namespace tov
