/*
 * Averages 8-bit maps over the support regions of their pixels. The totals are prepared once and
 * then only queried, so bands of rows can write their means independently. The texture measure is
 * the same mean, taken of clipped gradients with shortened arms.
 */
#include "engine/postproc/region_mean.h"

#include <algorithm>

#include "base/buf.h"
#include "engine/postproc/arms.h"
#include "engine/postproc/gradient.h"
#include "engine/postproc/region_totals.h"
#include "engine/postproc/spans.h"

namespace tov {

Status crossRegionMeanMT(QcvParallelPool* pool, Plane<const uint8_t> values, const CrossArms& arms,
                         Plane<uint8_t> means, const Region& region) {
    RegionTotals totals;
    TOV_TRY(totals.prepare(pool, values, arms, region));
    forBands(pool, region.height, splitRowsByWork(region), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            uint8_t* const out = means.row(y);
            const Range span = region.span(y);
            // Both fills together with the loop write the whole row, so means may come in
            // uninitialized.
            std::fill(out, out + span.begin, uint8_t{0});
            for (int x = span.begin; x < span.end; ++x) {
                const Total total = totals.at(x, y);
                // Half the divisor rounds to nearest: a sum of 18 over 5 pixels gives (18 + 2) / 5
                // = 4, and 17 gives 3.
                out[x] = static_cast<uint8_t>((total.sum + total.pixels / 2) / total.pixels);
            }
            std::fill(out + span.end, out + region.width, uint8_t{0});
        }
    });
    return Status::ok;
}

Status dispPrepassDriver(QcvParallelPool* pool, Plane<const uint8_t> gray, const CrossArms& arms,
                         Plane<uint8_t> texture, const Region& region) {
    const int64_t size = int64_t{region.width} * region.height;
    // One block holds five planes: 0 to 3 for the shortened arms, 4 for the gradients. It must
    // live until the means are done.
    const Buf<uint8_t> scratch = Buf<uint8_t>::alloc(5 * size);
    if (!scratch) return Status::noMemory;
    const auto plane = [&](int i) {
        return Plane<uint8_t>{scratch.data() + i * size, region.width, region.height, region.width};
    };
    const Plane<uint8_t> gradient = plane(4);
    constexpr int kNoise = 3, kMost = 31;
    sobelAbsClipMT(pool, gray, gradient, kNoise, kMost);

    // The outline of an object is no texture: keep off it.
    const CrossArms shorter{plane(0), plane(1), plane(2), plane(3)};
    fourPlaneSubSatMT(pool, arms, shorter, region, 2);
    return crossRegionMeanMT(pool, gradient, shorter, texture, region);
}

}  // namespace tov
