// Moves points in space and projects them through a camera with radial and tangential distortion: the way
// back from a ray to its pixel, for checks of a calibration.
#pragma once

#include <array>

namespace tov {

using Point3 = std::array<float, 3>;

/// out = R p + t for `count` points; `rotation` is axis times angle. `out` may be `points`.
void tovRigidMotion(const Point3* points, int count, const float rotation[3], const float translation[3],
                    Point3* out);

/// Moves each point, then writes its x and y in the image. `lens` is k1, k2, k3, p1, p2, o1, o2, o3; `skew`
/// adds that part of the distorted y to x.
void tovProjectPoint(const Point3* points, int count, const float rotation[3], const float translation[3],
                     const float focal[2], const float centre[2], const float lens[8], float skew,
                     float* out);

}  // namespace tov
