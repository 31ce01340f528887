// The walk that all map builders share: every output pixel becomes a ray, and a lens says where the camera
// sees it.
#pragma once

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
void buildMap(QcvParallelPool* pool, const MapView& view, const MapPlanes& map, Distort distort) {
    forBands(pool, map.x.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            float* const mx = map.x.row(y);
            float* const my = map.y.row(y);
            mapRow(view, y, distort, map.x.width, mx, my);
            if (map.mask) maskRow(mx, my, view.source, map.x.width, map.mask.row(y));
        }
    });
}

}  // namespace tov
