/*
 * Finds pixels that look near although too much of their surroundings is far, and replaces their
 * disparities by a code. Disparities become 8-bit levels, the middle between two percentiles
 * splits these into near and far, and totals made with the cross arms give the share of far
 * pixels. One variant spares pixels close to a step. The far mask overwrites the levels, so
 * percentiles and steps have to be taken before it.
 */
#include "engine/postproc/near_outliers.h"

#include <algorithm>

#include "base/buf.h"
#include "base/independent.h"
#include "base/numeric.h"
#include "engine/filters/morphology.h"
#include "engine/postproc/histogram.h"
#include "engine/postproc/region_totals.h"
#include "engine/postproc/spans.h"

namespace tov {
namespace {

template <class Body>
void forRows(QcvParallelPool* pool, const Region& region, Body&& body) {
    forBands(pool, region.height, splitRowsByWork(region), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) body(y, region.span(y));
    });
}

/// Marks with 255 what is up to 8 pixels away from a step of more than one level.
Status markSteps(QcvParallelPool* pool, Plane<const uint8_t> levels, Buf<uint8_t>& marks) {
    const int width = levels.width, height = levels.height;
    marks = Buf<uint8_t>::alloc(int64_t{width} * height);
    const Buf<uint8_t> wider = Buf<uint8_t>::alloc(int64_t{width} * height);
    if (!marks || !wider) return Status::noMemory;
    const Plane<uint8_t> steps = marks.plane(width, height), once = wider.plane(width, height);
    forEachRow(pool, height, [=](int y) {
        const uint8_t *const at = levels.row(y), *const below = levels.row(std::min(y + 1, height - 1));
        uint8_t* const out = steps.row(y);
        for (int x = 0; x < width; ++x) {
            const int right = at[std::min(x + 1, width - 1)] - at[x], down = below[x] - at[x];
            // One level in both directions gives 2 and is no step; two levels in one give 4. In
            // the last column or row a pixel is compared with itself, which gives 0.
            out[x] = right * right + down * down >= 3 ? 255 : 0;
        }
    });
    dilateDisc9x9(pool, steps, once);
    // Each pass reaches 4 pixels. The second writes back to `steps`, the memory that the caller
    // keeps.
    dilateDisc9x9(pool, once, steps);
    return Status::ok;
}

/// keepSteps: leaves alone what is close to a step.
Status removeNearOutliers(QcvParallelPool* pool, DisparityMap16 disparity, const CrossArms& arms,
                          const Region& region, int minDisp, int dispCount, float fraction, bool keepSteps) {
    const int64_t pixels = int64_t{region.width} * region.height;
    // Steps are looked for in the whole frame, and there is nothing outside the region.
    const Buf<uint8_t> scratch = keepSteps ? Buf<uint8_t>::zeroed(pixels) : Buf<uint8_t>::alloc(pixels);
    if (!scratch) return Status::noMemory;
    const Plane<uint8_t> levels = scratch.plane(region.width, region.height);
    disparityToU8MT(pool, disparity, levels, region, minDisp, dispCount);
    int low = 0, high = 0;
    nonzeroPercentilesU8(pool, levels, region, 10, &low, &high);
    // Levels from 20 to 180 split at 100. Without nonzero levels, 255 and 0 give 128, so every
    // pixel counts as far and none is changed.
    const int middle = low + (high - low) / 2;
    Buf<uint8_t> steps;
    if (keepSteps) TOV_TRY(markSteps(pool, levels, steps));

    const Plane<uint8_t> isFar = levels;  // codes count as far, too
    levelMaskU8MT(pool, levels, isFar, region, middle);
    RegionTotals far;
    TOV_TRY(far.prepare(pool, isFar, arms, region));
    const int16_t outlier = invalidCode(minDisp, Invalid::nearOutlier);
    forRows(pool, region, [&](int y, Range span) {
        for (int x = span.begin; x < span.end; ++x) {
            if (isFar.at(x, y) != 0) continue;
            // `steps` is filled only with keepSteps, so the flag has to be tested first.
            if (keepSteps && steps[int64_t{y} * region.width + x] != 0) continue;
            const Total total = far.at(x, y);
            // isFar holds 0 or 1, so the sum is a count: 45 far pixels of 60 give 0.75. Writing a
            // disparity changes neither mask nor totals, so the order of rows doesn't matter.
            if (static_cast<float>(total.sum) / static_cast<float>(total.pixels) > fraction) {
                disparity.at(x, y) = outlier;
            }
        }
    });
    return Status::ok;
}

}  // namespace

void disparityToU8MT(QcvParallelPool* pool, Plane<const int16_t> disparity, Plane<uint8_t> levels,
                     const Region& region, int minDisp, int dispCount) {
    constexpr int kSize = 16 * kMostDisparities;
    uint8_t levelOf[kSize];
    for (int i = 0; i < kSize; ++i) {
        // A rounded share of 255: with 128 disparities, offset 1000 gives (255000 + 1024) / 2048 =
        // 125. Offsets up to 4 give 0 there, the level of codes, and so don't count in the
        // percentiles.
        levelOf[i] = static_cast<uint8_t>(div0(255 * i + 8 * dispCount, 16 * dispCount));
    }
    forRows(pool, region, [&](int y, Range span) {
        const int16_t* const from = disparity.row(y);
        uint8_t* const to = levels.row(y);
        // Codes lie below 16 minDisp and clamp to entry 0; the upper limit keeps the index inside
        // the table.
        for (int x = span.begin; x < span.end; ++x)
            to[x] = levelOf[clampTo(from[x] - 16 * minDisp, 0, kSize - 1)];
    });
}

void levelMaskU8MT(QcvParallelPool* pool, Plane<const uint8_t> levels, Plane<uint8_t> mask,
                   const Region& region, int level) {
    forRows(pool, region, [&](int y, Range span) {
        const uint8_t* const from = levels.row(y);
        uint8_t* const to = mask.row(y);
        // Each element depends only on the same one of `levels`, so `mask` may be the same plane.
        TOV_INDEPENDENT
        for (int x = span.begin; x < span.end; ++x) to[x] = from[x] <= level;
    });
}

Status disparityPercentileDriver(QcvParallelPool* pool, DisparityMap16 disparity, const CrossArms& arms,
                                 const Region& region, int minDisp, int dispCount, float fraction) {
    return removeNearOutliers(pool, disparity, arms, region, minDisp, dispCount, fraction, false);
}

Status disparityPercentileMaskedDriver(QcvParallelPool* pool, DisparityMap16 disparity, const CrossArms& arms,
                                       const Region& region, int minDisp, int dispCount, float fraction) {
    return removeNearOutliers(pool, disparity, arms, region, minDisp, dispCount, fraction, true);
}

}  // namespace tov
