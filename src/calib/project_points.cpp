/*
 * Takes points through a rigid motion and, for the projection, on through the division by depth,
 * the lens distortion and the intrinsics. Both functions build the rotation matrix once a call and
 * work in double, so rounding to float waits for the results.
 */
#include "calib/project_points.h"

#include "calib/camera_model.h"
#include "calib/rotation.h"

namespace tov {
namespace {

Vec3 wide(const float* v) { return {v[0], v[1], v[2]}; }

Vec3 moved(const Mat3& rotation, const Point3& p, const float t[3]) {
    const Vec3 turned = rotation * wide(p.data());
    return {turned[0] + t[0], turned[1] + t[1], turned[2] + t[2]};
}

}  // namespace

void tovRigidMotion(const Point3* points, int count, const float rotation[3], const float translation[3],
                    Point3* out) {
    const Mat3 r = rotationFromVector(wide(rotation));
    for (int i = 0; i < count; ++i) {
        const Vec3 p = moved(r, points[i], translation);
        out[i] = {static_cast<float>(p[0]), static_cast<float>(p[1]), static_cast<float>(p[2])};
    }
}

void tovProjectPoint(const Point3* points, int count, const float rotation[3], const float translation[3],
                     const float focal[2], const float centre[2], const float lens[8], float skew,
                     float* out) {
    const Mat3 r = rotationFromVector(wide(rotation));
    const CameraModel c{focal[0], focal[1], centre[0], centre[1], lens[0], lens[1], lens[2],
                        lens[3],  lens[4],  lens[5],   lens[6],   lens[7], skew};
    for (int i = 0; i < count; ++i) {
        const Vec3 p = moved(r, points[i], translation);
        // The depth after the motion must not be 0; points behind the camera aren't sorted out
        // here.
        const double x = p[0] / p[2], y = p[1] / p[2], r2 = x * x + y * y, g = c.radial(r2);
        const double seenY = y * g + c.p1 * (r2 + 2 * y * y) + c.p2 * 2 * x * y;
        const double seenX = x * g + c.p1 * 2 * x * y + c.p2 * (r2 + 2 * x * x);
        // Skew acts before the focal length: 0.01 at a seenY of 0.5 and fx 1000 moves x by 5
        // pixels.
        out[2 * i] = static_cast<float>(c.cx + c.fx * (seenX + c.skew * seenY));
        out[2 * i + 1] = static_cast<float>(c.cy + c.fy * seenY);
    }
}

}  // namespace tov
