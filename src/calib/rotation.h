// Rotations as matrices, as vectors (axis times angle in radians) and as the three angles that calibration
// records hold.
#pragma once

#include "base/mat3.h"

namespace tov {

Mat3 rotationFromVector(const Vec3& v);

/// Of a matrix that is nearly a rotation: the nearest one's vector.
Vec3 vectorFromRotation(const Mat3& r);

/// The transpose of Rx(a) Ry(b) Rz(c), angles in degrees.
Mat3 rotationFromAngles(const Vec3& degrees);

}  // namespace tov
