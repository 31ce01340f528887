// The walk that all map builders share: every output pixel becomes a ray, and a lens says where the camera
// sees it.
#pragma once

#include <cmath>

#include "base/independent.h"
#include "calib/maps.h"
#include "imgproc/parallel/bands.h"

namespace tov {

struct ImagePlace {
    float x, y;  ///< in the camera's image
};

/// The pinhole part of a camera, in single precision for the loops.
struct Pinhole {
    float fx, fy, cx, cy;

    explicit Pinhole(const CameraModel& c)
        : fx(static_cast<float>(c.fx)),
          fy(static_cast<float>(c.fy)),
          cx(static_cast<float>(c.cx)),
          cy(static_cast<float>(c.cy)) {}
};

/// The lens's radial factor as a function of the squared radius in focal lengths.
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

/// distort(u, v) says where the camera sees a ray (u, v, 1).
template <class Distort>
void mapRow(const MapView& view, int y, Distort distort, int width, float* mx, float* my) {
    const Mat3& m = view.toRay;
    const auto start = [&](int i) { return static_cast<float>(m(i, 1) * y + m(i, 2)); };
    const auto step = [&](int i) { return static_cast<float>(m(i, 0)); };
    const float x0 = start(0), y0 = start(1), z0 = start(2), dx = step(0), dy = step(1), dz = step(2);
    TOV_INDEPENDENT
    for (int x = 0; x < width; ++x) {
        const float at = static_cast<float>(x), w = 1 / (z0 + dz * at);
        const ImagePlace seen = distort((x0 + dx * at) * w, (y0 + dy * at) * w);
        mx[x] = seen.x;
        my[x] = seen.y;
    }
}

inline void maskRow(const float* mx, const float* my, ImageSize source, int width, uint8_t* mask) {
    const float right = static_cast<float>(source.width - 1), bottom = static_cast<float>(source.height - 1);
    for (int x = 0; x < width; ++x)
        mask[x] = (mx[x] >= 0) & (mx[x] <= right) & (my[x] >= 0) & (my[x] <= bottom) ? 255 : 0;
}

template <class Distort>
void fillMap(QcvParallelPool* pool, const MapView& view, const MapPlanes& map, Distort distort) {
    forBands(pool, map.x.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            float* const mx = map.x.row(y);
            float* const my = map.y.row(y);
            mapRow(view, y, distort, map.x.width, mx, my);
            if (map.mask) maskRow(mx, my, view.source, map.x.width, map.mask.row(y));
        }
    });
}

/// Distorts by what factor(r2) says about a squared radius in pixels.
template <class Factor>
void mapByFactor(QcvParallelPool* pool, const MapView& view, const Factor& factor, const MapPlanes& map) {
    fillMap(pool, view, map, [factor, c = Pinhole(view.camera)](float u, float v) {
        const float x = c.fx * u, y = c.fy * v, g = factor(x * x + y * y);
        return ImagePlace{c.cx + x * g, c.cy + y * g};
    });
}

/// The polynomial with its tangential part, then the factor at the radius that the polynomial gives.
template <class Factor>
void mapByPolynomialAndFactor(QcvParallelPool* pool, const MapView& view, const Factor& factor,
                              const MapPlanes& map) {
    const Pinhole c(view.camera);
    const float p1 = static_cast<float>(view.camera.p1), p2 = static_cast<float>(view.camera.p2);
    fillMap(pool, view, map, [=, lens = Polynomial(view.camera)](float u, float v) {
        const float r2 = u * u + v * v, g = lens(r2), x = c.fx * u * g, y = c.fy * v * g;
        const float again = factor(x * x + y * y);
        return ImagePlace{c.cx + (c.fx * (p1 * 2 * u * v + p2 * (r2 + 2 * u * u)) + x * again),
                          c.cy + (c.fy * (p2 * 2 * u * v + p1 * (r2 + 2 * v * v)) + y * again)};
    });
}

}  // namespace tov
