#include "calib/maps.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/numeric.h"
#include "calib/build_map.h"

namespace tov {
namespace {

/// The radial factor as a function of the squared radius.
struct Polynomial {
    float k1, k2, k3, o1, o2, o3;

    explicit Polynomial(const CameraModel& c)
        : k1(static_cast<float>(c.k1)),
          k2(static_cast<float>(c.k2)),
          k3(static_cast<float>(c.k3)),
          o1(static_cast<float>(c.o1)),
          o2(static_cast<float>(c.o2)),
          o3(static_cast<float>(c.o3)) {}

    float operator()(float r2) const {
        return 1 + r2 * (k1 + r2 * (k2 + r2 * k3)) + std::sqrt(r2) * (o1 + r2 * (o2 + r2 * o3));
    }
};

/// The factor that a distortion curve gives at a squared radius in pixels. The curve starts at 0 and bends at
/// every tenth; as a sum of those bends it needs no look-up, and the compiler can vectorise it.
class Curve {
  public:
    Curve(const DistortionCurve& curve, const CameraModel& c)
        : tenths_(static_cast<float>(10 / std::hypot(c.cx, c.cy))) {
        float slope = 0;
        for (size_t i = 0; i < 10; ++i) {
            const float next = (curve[i + 1] - curve[i]) * 0.01f;
            bends_[i] = next - slope;
            slope = next;
        }
    }

    float operator()(float r2) const {
        const float at = std::sqrt(r2) * tenths_;
        const float described = at < 12 ? 1.0f : 0.0f;  // a factor, since a branch would stop the vectoriser
        return 1 + described * sum(at, std::make_index_sequence<10>());
    }

  private:
    static float positive(float x) { return x > 0 ? x : 0; }
    template <size_t... i>
    float sum(float at, std::index_sequence<i...>) const {
        return (0 + ... + (bends_[i] * positive(at - i)));
    }

    float tenths_;  ///< of the curve's reach, in one pixel
    float bends_[10];
};

}  // namespace

void findMapMultiThread(QcvParallelPool* pool, const MapView& view, const MapPlanes& map) {
    buildMap(pool, view, map, [c = Pinhole(view.camera), lens = Polynomial(view.camera)](float u, float v) {
        const float g = lens(u * u + v * v);
        return ImagePlace{c.cx + c.fx * u * g, c.cy + c.fy * v * g};
    });
}

void findUsingTableMapMultiThread(QcvParallelPool* pool, const MapView& view, const DistortionCurve& curve,
                                  const MapPlanes& map) {
    buildMap(pool, view, map, [c = Pinhole(view.camera), lens = Curve(curve, view.camera)](float u, float v) {
        const float x = c.fx * u, y = c.fy * v, g = lens(x * x + y * y);
        return ImagePlace{c.cx + x * g, c.cy + y * g};
    });
}

void findMapMultiThread_UsingTableUndistortFirst(QcvParallelPool* pool, const MapView& view,
                                                 const DistortionCurve& curve, const MapPlanes& map) {
    const Pinhole c(view.camera);
    const float p1 = static_cast<float>(view.camera.p1), p2 = static_cast<float>(view.camera.p2);
    const Polynomial lens(view.camera);
    const Curve measured(curve, view.camera);
    buildMap(pool, view, map, [=](float u, float v) {
        const float r2 = u * u + v * v, g = lens(r2), x = c.fx * u * g, y = c.fy * v * g;
        const float again = measured(x * x + y * y);
        return ImagePlace{c.cx + (c.fx * (p1 * 2 * u * v + p2 * (r2 + 2 * u * u)) + x * again),
                          c.cy + (c.fy * (p2 * 2 * u * v + p1 * (r2 + 2 * v * v)) + y * again)};
    });
}

void findMapMultiThread_UsingMap(QcvParallelPool* pool, const MapView& view, const MapPlanes& through,
                                 float scaleX, float scaleY, const MapPlanes& map) {
    const Pinhole c(view.camera);
    const float right = static_cast<float>(through.x.width - 1);
    const float bottom = static_cast<float>(through.x.height - 1);
    buildMap(pool, view, map, [=](float u, float v) {
        const float x = clampTo((c.cx + c.fx * u) * scaleX, 0.0f, right);
        const float y = clampTo((c.cy + c.fy * v) * scaleY, 0.0f, bottom);
        const int i = truncSat<int>(x), j = truncSat<int>(y);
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
