/*
 * Finds the constant between the disparities that feature matches show and those the depth plane
 * predicts. Depth is brought to the frame's size, usable matches give one offset each, and the
 * mean is the result, taken again without outliers if they spread too far. An ok status with an
 * empty `offset` means that too few matches were left.
 */
#include "engine/stereo/depth_fit.h"

#include <cmath>

#include "base/buf.h"
#include "base/numeric.h"
#include "engine/stereo/prior_planes.h"
#include "mat/resize.h"

namespace tov {
namespace {

struct Moments {
    int count = 0;
    double mean = 0, deviation = 0;
};

/// Of the values at most `limit` away from `centre`.
Moments momentsOf(const Buf<float>& values, int count, double centre, double limit) {
    double sum = 0, squares = 0;
    Moments m;
    for (int i = 0; i < count; ++i) {
        const double d = values[i] - centre;
        if (std::fabs(d) > limit) continue;
        sum += d;
        squares += d * d;
        ++m.count;
    }
    if (m.count == 0) return m;
    sum /= m.count;
    m.mean = centre + sum;
    // Rounding can bring the difference just below 0 when the values are nearly equal.
    m.deviation = std::sqrt(std::max(squares / m.count - sum * sum, 0.0));
    return m;
}

}  // namespace

Status depthPriorCalibrate(QcvParallelPool* pool, Plane<const uint8_t> depth, MatSize frame, float scale,
                           const PointMatch* points, int pointCount, std::optional<float>& offset) {
    offset.reset();
    if (pointCount <= 0) return Status::ok;
    ImageMat fitted, edges;
    const Buf<float> offsets = Buf<float>::alloc(pointCount);
    if (!offsets || !matTryCreate(fitted, frame.height, frame.width, kU8)) return Status::noMemory;
    // Blending would make up depths between near and far, or between a depth and 0.
    resizeNearest8(pool, depth, fitted.plane());
    TOV_TRY(priorEdgeMask(pool, fitted.plane(), 4, edges));

    int count = 0;
    for (int i = 0; i < pointCount; ++i) {
        const PointMatch& p = points[i];
        const int x = clampTo(truncSat<int>(p.x1 + 0.5f), 0, frame.width - 1);
        const int y = clampTo(truncSat<int>(p.y1 + 0.5f), 0, frame.height - 1);
        const int level = fitted.row(y)[x];
        if (!level || edges.row(y)[x]) continue;
        // The length includes the vertical shift, the sign comes from x: (100, 50) and (97, 54)
        // give 5. With scale 1000 and level 50 the offset is 5 - 20 = -15.
        const float distance = std::hypot(p.x1 - p.x2, p.y1 - p.y2);
        offsets[count++] = (p.x1 < p.x2 ? -distance : distance) - scale / static_cast<float>(level);
    }
    const auto enough = [&](const Moments& m) {
        return m.count > 9 || static_cast<float>(m.count) / static_cast<float>(pointCount) >= 0.3f;
    };
    constexpr double kLargest = 3;  // pixels of deviation that good matches stay below
    Moments m = momentsOf(offsets, count, 0, INFINITY);
    // Nineteen offsets of 0 and one of 40 have mean 2 and deviation 8.7; 40 is more than 26.2
    // away, and without it the mean is 0.
    if (enough(m) && m.deviation >= kLargest) m = momentsOf(offsets, count, m.mean, 3 * m.deviation);
    if (enough(m)) offset = static_cast<float>(m.mean);
    return Status::ok;
}

}  // namespace tov
