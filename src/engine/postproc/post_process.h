// Finds the range of disparities that a scene plausibly has from matched feature points, and removes rare
// disparities outside it.
#pragma once

#include "base/status.h"
#include "engine/postproc/disparity.h"
#include "engine/postproc/point_match.h"
#include "tovalin/parallel.h"

namespace tov {

/// The full-size gray image that the points refer to. The disparity of its pixel (x, y) is the map's at
/// (columns[x], rows[y]).
struct Guide {
    Plane<const uint8_t> image;
    const RowSpan* rowSpans = nullptr;  ///< of the image's rows; null: all valid
    const int16_t* rows = nullptr;
    const int16_t* columns = nullptr;
};

struct PostProcessRule {
    int priorMin = 0, priorMax = 0;     ///< expected disparities, whole pixels, when the points say nothing
    bool full = true;                   ///< false: histogram and cluster filter on the expected range only
    int pointCostKind = 2;              ///< how distinctive a point must be: 1 by brightness, 2 by census
    int marginLow = 2, marginHigh = 2;  ///< pixels added to the range of the points
    int finalPass = 2;                  ///< 1: remove everything outside the range, 2: only what is rare
    float fraction = 0.08f;             ///< what counts as rare
};

/// Points that stand out along their row are moved to the front of `points`, in their order; pointCount
/// stays. Those that agree with the map give the range, if they are 32 or more and at most half of them lie
/// on invalid pixels. On a region with spans the census cost is always used. unsupported: another
/// pointCostKind or finalPass.
Status disparityPostProcess(QcvParallelPool* pool, DisparityMap16 disparity, const Region& region,
                            const Guide& guide, PointMatch* points, int pointCount, int minDisp,
                            int dispCount, const PostProcessRule& rule);
inline constexpr auto& disparityPostProcess2 = disparityPostProcess;  ///< of a region with spans

}  // namespace tov
