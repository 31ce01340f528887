#include "engine/postproc/region_mean.h"

#include <algorithm>
#include <cstdlib>

#include "base/buf.h"
#include "engine/postproc/region_totals.h"
#include "engine/postproc/sobel.h"
#include "engine/postproc/spans.h"

namespace tov {
namespace {

/// The strength of the horizontal gradient, 0 below 3.
void gradientRow(Plane<const uint8_t> gray, int y, uint8_t* out) {
    constexpr int kMost = 31, kNoise = 3;
    const SobelRows rows(gray, y);
    for (int x = 1; x < gray.width - 1; ++x) {
        const int strength = std::min(std::abs(rows.at(x)), kMost);
        out[x] = static_cast<uint8_t>(strength < kNoise ? 0 : strength);
    }
    out[0] = out[gray.width - 1] = kMost;
}

}  // namespace

Status crossRegionMeanMT(QcvParallelPool* pool, PlatMemHandle mem, Plane<const uint8_t> values,
                         const CrossArms& arms, Plane<uint8_t> means, const Region& region, int shorter) {
    RegionTotals totals;
    TOV_TRY(totals.prepare(pool, mem, values, arms, region, shorter));
    forBands(pool, region.height, splitRowsByWork(region), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            uint8_t* const out = means.row(y);
            const Range span = region.span(y);
            std::fill(out, out + span.begin, uint8_t{0});
            for (int x = span.begin; x < span.end; ++x) {
                const Total total = totals.at(x, y);
                out[x] = static_cast<uint8_t>((total.sum + total.pixels / 2) / total.pixels);
            }
            std::fill(out + span.end, out + region.width, uint8_t{0});
        }
    });
    return Status::ok;
}

Status dispPrepassDriver(QcvParallelPool* pool, PlatMemHandle mem, Plane<const uint8_t> gray,
                         const CrossArms& arms, Plane<uint8_t> texture, const Region& region) {
    const Buf<uint8_t> gradients = Buf<uint8_t>::alloc(int64_t{region.width} * region.height, mem);
    if (!gradients) return Status::noMemory;
    const Plane<uint8_t> gradient = gradients.plane(region.width, region.height);
    forBands(pool, region.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) gradientRow(gray, y, gradient.row(y));
    });

    // The outline of an object is no texture: keep off it.
    constexpr int kShorter = 2;
    return crossRegionMeanMT(pool, mem, gradient, arms, texture, region, kShorter);
}

}  // namespace tov
