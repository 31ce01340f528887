/*
 * Fits a straight line to pixels of which some don't belong to it. ransacLineFit draws 100 pairs,
 * counts for each how many points lie near the line through it, and hands the best line to refit,
 * which replaces it by the least-squares line of those near points.
 */
#include "engine/subject/line_fit.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <utility>

#include "base/draw.h"

namespace tov {
namespace {

/// Through two points, along the axis in which they are farther apart.
Line through(LinePoint p, LinePoint q) {
    // Dividing by the larger difference keeps the slope within -1 to 1. Two equal points give NaN,
    // which isNear refuses for all points, so such a pair can't win.
    const float dx = p.x - q.x, dy = p.y - q.y;
    if (std::fabs(dx) > std::fabs(dy)) return {dy / dx, -1, p.y - dy / dx * p.x};
    return {-1, dx / dy, p.x - dx / dy * p.y};
}

bool isNear(const Line& line, LinePoint p) {
    const float d = line.side(p.x, p.y);
    // Just above 0.8 pixels: so far away are the whole pixels beside an outline of slope 3 / 4.
    return d * d / (line.alongX * line.alongX + line.alongY * line.alongY) < 0.64000005f;
}

/// Least squares over whole pixels, which makes the sums exact.
Line refit(const LinePoint* points, int count, const Line& model) {
    int64_t n = 0, sx = 0, sy = 0, sxx = 0, sxy = 0, syy = 0;
    int minX = INT32_MAX, maxX = INT32_MIN, minY = INT32_MAX, maxY = INT32_MIN;
    for (int i = 0; i < count; ++i) {
        if (!isNear(model, points[i])) continue;
        const int x = static_cast<int>(points[i].x), y = static_cast<int>(points[i].y);
        ++n, sx += x, sy += y, sxx += x * x, sxy += x * y, syy += y * y;
        minX = std::min(minX, x), maxX = std::max(maxX, x);
        minY = std::min(minY, y), maxY = std::max(maxY, y);
    }
    // The axis with the wider spread leads, so near points in more than one place don't give a
    // scale of 0. The points (0, 0), (2, 1) and (4, 2) give a scale of 24, a slope of 12 / 24 and
    // an offset of 0.
    const bool steep = maxX - minX <= maxY - minY;
    if (steep) std::swap(sx, sy), std::swap(sxx, syy);
    const int64_t scale = n * sxx - sx * sx;
    if (scale == 0) return model;
    const float slope = static_cast<float>(n * sxy - sx * sy) / static_cast<float>(scale);
    const float offset = static_cast<float>(sy * sxx - sx * sxy) / static_cast<float>(scale);
    return steep ? Line{-1, slope, offset} : Line{slope, -1, offset};
}

}  // namespace

bool ransacLineFit(const LinePoint* points, int count, Line& line) {
    if (count < 2) return false;
    Draw draw;
    Line best;
    int64_t most = 0;
    for (int i = 0; i < 100; ++i) {
        // Stepping over a makes b a different point: with a = 2, an other of 2 becomes 3.
        const int a = draw.below(count), other = draw.below(count - 1), b = other + (other >= a);
        const Line model = through(points[std::min(a, b)], points[std::max(a, b)]);
        const int64_t near =
            std::count_if(points, points + count, [&](LinePoint p) { return isNear(model, p); });
        if (near <= most) continue;
        most = near;
        best = model;
    }
    line = refit(points, count, best);
    return true;
}

}  // namespace tov
