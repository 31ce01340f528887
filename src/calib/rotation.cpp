#include "calib/rotation.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace tov {
namespace {

/// Newton's iteration for the orthogonal factor of a matrix; a rotation is its fixed point.
Mat3 nearestRotation(Mat3 r) {
    for (int i = 0; i < 20; ++i) {
        const Mat3 other = transposed(inverse(r));
        double change = 0;
        for (size_t k = 0; k < 9; ++k) {
            const double next = (r.m[k] + other.m[k]) / 2;
            change = std::max(change, std::fabs(next - r.m[k]));
            r.m[k] = next;
        }
        if (!(change > 1e-15)) break;
    }
    return r;
}

}  // namespace

Mat3 rotationFromVector(const Vec3& v) {
    const double angle = length(v);
    if (angle < 2.220446049250313e-16) return {};
    const Vec3 u = scaled(v, 1 / angle);
    const double c = std::cos(angle), s = std::sin(angle), c1 = 1 - c;
    return {{c + c1 * u[0] * u[0], c1 * u[0] * u[1] - s * u[2], c1 * u[0] * u[2] + s * u[1],
             c1 * u[1] * u[0] + s * u[2], c + c1 * u[1] * u[1], c1 * u[1] * u[2] - s * u[0],
             c1 * u[2] * u[0] - s * u[1], c1 * u[2] * u[1] + s * u[0], c + c1 * u[2] * u[2]}};
}

Vec3 vectorFromRotation(const Mat3& matrix) {
    const Mat3 r = nearestRotation(matrix);
    const Vec3 skew{r(2, 1) - r(1, 2), r(0, 2) - r(2, 0), r(1, 0) - r(0, 1)};
    const double sine = length(skew) / 2;
    const double cosine = std::clamp((r(0, 0) + r(1, 1) + r(2, 2) - 1) / 2, -1.0, 1.0);
    const double angle = std::acos(cosine);
    if (sine >= 1e-5) return scaled(skew, angle / (2 * sine));
    if (cosine > 0) return {};

    // Half a turn: the skew part vanishes, the axis is in the symmetric one, its signs in the products.
    const auto root = [&](int i) { return std::sqrt(std::max((r(i, i) + 1) / 2, 0.0)); };
    Vec3 axis{root(0), root(1), root(2)};
    if (r(0, 1) < 0) axis[1] = -axis[1];
    if (r(0, 2) < 0) axis[2] = -axis[2];
    if (std::fabs(axis[0]) < std::fabs(axis[1]) && std::fabs(axis[0]) < std::fabs(axis[2]) &&
        (axis[1] * axis[2] > 0) != (r(1, 2) > 0)) {
        axis[2] = -axis[2];
    }
    return scaled(axis, angle / length(axis));
}

Mat3 rotationFromAngles(const Vec3& degrees) {
    const Vec3 a = scaled(degrees, std::numbers::pi / 180);
    const double sa = std::sin(a[0]), ca = std::cos(a[0]), sb = std::sin(a[1]), cb = std::cos(a[1]);
    const double sc = std::sin(a[2]), cc = std::cos(a[2]);
    return {{cb * cc, ca * sc + sa * sb * cc, sa * sc - ca * sb * cc, -cb * sc, ca * cc - sa * sb * sc,
             ca * sb * sc + sa * cc, sb, -sa * cb, ca * cb}};
}

}  // namespace tov
