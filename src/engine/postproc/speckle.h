// Removes small islands of disparities. An island is a 4-connected set of disparities above 16 minDisp whose
// neighbours differ by at most maxDiff; with maxSize pixels or fewer it gets the code Invalid::speckle.
#pragma once

#include "base/status.h"
#include "engine/postproc/disparity.h"
#include "tovalin/parallel.h"

namespace tov {

struct SpeckleRule {
    int minDisp;
    int maxSize = 64;  ///< pixels
    int maxDiff = 32;  ///< 1/16 pixel
};

/// Islands keep their pixels where the gate, an image of the map's size, is at or above the threshold.
struct SpeckleGate {
    Plane<const uint8_t> image;
    int threshold = 12;
};

/// Removes islands inside `region`. An island that reaches out of it is measured whole, but only its part
/// inside is removed. With a pool, each quarter of the rows is judged by itself, so an island that crosses a
/// quarter's end is measured on both sides, and results differ with and without one.
Status speckleFilterMT2(QcvParallelPool* pool, DisparityMap16 disparity, const Region& region,
                        const SpeckleRule& rule, const SpeckleGate& gate);
/// The same without a gate.
inline Status speckleFilterMT(QcvParallelPool* pool, DisparityMap16 disparity, const Region& region,
                              const SpeckleRule& rule) {
    return speckleFilterMT2(pool, disparity, region, rule, {});
}

/// Widths of the strips along the borders.
struct Margins {
    int top = 0, bottom = 0, left = 0, right = 0;
};

/// Removes what islands have within the margins. On a region with spans the left and right margins run along
/// each row's span, and those at the top and bottom don't count. Islands are measured whole, with a pool too.
Status speckleFilter(QcvParallelPool* pool, DisparityMap16 disparity, const Region& region,
                     const SpeckleRule& rule, const Margins& margins);

/// Of regions with spans.
inline constexpr auto& speckleFilter3 = speckleFilter;
inline constexpr auto& speckleFilterMT3 = speckleFilterMT;
inline constexpr auto& speckleFilterMT4 = speckleFilterMT2;

}  // namespace tov
