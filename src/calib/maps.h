// The loops that fill a rectification map: every output pixel becomes a ray, the ray a place in the camera's
// image.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>

#include "calib/camera_model.h"
#include "calib/rectify.h"
#include "imgproc/parallel/bands.h"

namespace tov {

/// The distortion curve over squared pixel radii, in steps of 1024. Beyond the last tenth the curve goes on
/// in a straight line for another tenth or two, and then ends at 1.
class CurveLookup {
  public:
    CurveLookup(const DistortionCurve& curve, const CameraModel& camera)
        : curve_(curve), perPixel_(1 / std::hypot(camera.cx, camera.cy)) {}

    /// The factor at a squared radius in pixels.
    double operator()(double r2) const {
        const double at = std::sqrt(std::floor((r2 + 0.5) / 1024) * 1024) * perPixel_ * 10;
        if (!(at < 12)) return 1;
        const int i = std::min(static_cast<int>(at), 9);
        const float low = curve_[static_cast<size_t>(i)], high = curve_[static_cast<size_t>(i) + 1];
        return (low + (high - low) * (at - i)) * 0.01 + 1;
    }

  private:
    DistortionCurve curve_;
    double perPixel_;
};

namespace detail {

/// Runs row(y) on a pool of its own, or on the calling thread when there can be none.
template <class Row>
void forMapRows(int rows, Row row) {
    QcvParallelPool* const pool = qcvParallelInit(nullptr, 4);
    forBands(pool, rows, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) row(y);
    });
    qcvParallelUninit(pool);
}

inline void maskRow(const MapPlanes& map, ImageSize source, int y) {
    if (!map.mask) return;
    const float right = static_cast<float>(source.width - 1), bottom = static_cast<float>(source.height - 1);
    for (int x = 0; x < map.x.width; ++x) {
        const float u = map.x.at(x, y), v = map.y.at(x, y);
        map.mask.at(x, y) = u >= 0 && u <= right && v >= 0 && v <= bottom ? 255 : 0;
    }
}

}  // namespace detail

/// `factor` turns the squared radius of an undistorted ray into the factor that the lens applies.
template <class Factor>
void fillMap(const Mat3& toRay, const CameraModel& c, ImageSize source, const MapPlanes& map, Factor factor) {
    detail::forMapRows(map.x.height, [&](int y) {
        const Vec3 start = toRay * Vec3{0, static_cast<double>(y), 1};
        const Vec3 step{toRay(0, 0), toRay(1, 0), toRay(2, 0)};
        const double fx = c.fx, fy = c.fy, cx = c.cx, cy = c.cy;
        const Factor f = factor;  // a copy of its own, which the stores below can't change
        float* const mx = map.x.row(y);
        float* const my = map.y.row(y);
#pragma GCC ivdep
        for (int x = 0; x < map.x.width; ++x) {
            const double w = 1 / (start[2] + step[2] * x);
            const double u = (start[0] + step[0] * x) * w, v = (start[1] + step[1] * x) * w;
            const double g = f(u * u + v * v);
            mx[x] = static_cast<float>(cx + fx * u * g);
            my[x] = static_cast<float>(cy + fy * v * g);
        }
        detail::maskRow(map, source, y);
    });
}

/// The polynomial with its tangential part, then the measured curve at the radius that the polynomial gives.
inline void fillMapPolynomialFirst(const Mat3& toRay, const CameraModel& c, ImageSize source,
                                   const MapPlanes& map, const CurveLookup& lookup) {
    detail::forMapRows(map.x.height, [&](int y) {
        const Vec3 start = toRay * Vec3{0, static_cast<double>(y), 1};
        for (int x = 0; x < map.x.width; ++x) {
            const double w = 1 / (start[2] + toRay(2, 0) * x);
            const double u = (start[0] + toRay(0, 0) * x) * w, v = (start[1] + toRay(1, 0) * x) * w;
            const double r2 = u * u + v * v, g = c.radial(r2);
            const double px = c.fx * u * g, py = c.fy * v * g, again = lookup(px * px + py * py);
            map.x.at(x, y) =
                static_cast<float>(c.cx + c.fx * (c.p1 * 2 * u * v + c.p2 * (r2 + 2 * u * u)) + again * px);
            map.y.at(x, y) =
                static_cast<float>(c.cy + c.fy * (c.p2 * 2 * u * v + c.p1 * (r2 + 2 * v * v)) + again * py);
        }
        detail::maskRow(map, source, y);
    });
}

}  // namespace tov
