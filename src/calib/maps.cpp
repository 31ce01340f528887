#include "calib/maps.h"

#include <algorithm>

#include "base/numeric.h"
#include "calib/build_map.h"
#include "calib/curve_factor.h"

namespace tov {
namespace {

CurveFactor factorOf(const DistortionCurve& curve, const CameraModel& c) {
    return {curve.data(), std::hypot(c.cx, c.cy)};
}

}  // namespace

void mapByPolynomial(QcvParallelPool* pool, const MapView& view, const MapPlanes& map) {
    fillMap(pool, view, map, [c = Pinhole(view.camera), lens = Polynomial(view.camera)](float u, float v) {
        const float g = lens(u * u + v * v);
        return ImagePlace{c.cx + c.fx * u * g, c.cy + c.fy * v * g};
    });
}

void mapByCurve(QcvParallelPool* pool, const MapView& view, const DistortionCurve& curve,
                const MapPlanes& map) {
    mapByFactor(pool, view, factorOf(curve, view.camera), map);
}

void mapByPolynomialAndCurve(QcvParallelPool* pool, const MapView& view, const DistortionCurve& curve,
                             const MapPlanes& map) {
    mapByPolynomialAndFactor(pool, view, factorOf(curve, view.camera), map);
}

void mapThroughMap(QcvParallelPool* pool, const MapView& view, const MapPlanes& through, float scaleX,
                   float scaleY, const MapPlanes& map) {
    const Pinhole c(view.camera);
    const float right = static_cast<float>(through.x.width - 1);
    const float bottom = static_cast<float>(through.x.height - 1);
    fillMap(pool, view, map, [=](float u, float v) {
        const float x = std::min((c.cx + c.fx * u) * scaleX, right);
        const float y = std::min((c.cy + c.fy * v) * scaleY, bottom);
        const int i = std::max(truncSat<int>(x), 0), j = std::max(truncSat<int>(y), 0);
        const int next = std::min(i + 1, through.x.width - 1), below = std::min(j + 1, through.x.height - 1);
        const float fx = x - static_cast<float>(i), fy = y - static_cast<float>(j);
        const auto between = [&](const Plane<float>& p) {
            const float top = p.at(i, j) + (p.at(next, j) - p.at(i, j)) * fx;
            const float low = p.at(i, below) + (p.at(next, below) - p.at(i, below)) * fx;
            return top + (low - top) * fy;
        };
        return ImagePlace{between(through.x), between(through.y)};
    });
}

}  // namespace tov
