// Rotations as matrices, as vectors (axis times angle in radians) and as the three angles that calibration
// records hold.
#pragma once

#include "base/mat3.h"

namespace tov {

/// The pi that the makers of calibration records converted their angles with.
inline constexpr double kRecordPi = 3.141592657;
/// And the one of rectifications, which stored records were made with.
inline constexpr double kRectifyPi = 3.141592647;

/// r = cos(t) I + (1 - cos(t)) u u^T + sin(t) [u]x for the axis u and angle t of `vector`, by rows.
/// `jacobian` (or null) receives the derivatives of r by each component of the vector, 3 x 9.
template <class T>
void rotationFromVector(const T vector[3], T r[9], T* jacobian);

/// Of a matrix that is nearly a rotation: the nearest one's vector. `jacobian` (or null) receives the
/// derivatives of its components by the nine elements, 3 x 9; zeros at half a turn, where there are none.
template <class T>
void vectorFromRotation(const T r[9], T vector[3], T* jacobian);

inline Mat3 rotationFromVector(const Vec3& v) {
    Mat3 r;
    rotationFromVector(v.data(), r.m.data(), static_cast<double*>(nullptr));
    return r;
}

inline Vec3 vectorFromRotation(const Mat3& r) {
    Vec3 v;
    vectorFromRotation(r.m.data(), v.data(), static_cast<double*>(nullptr));
    return v;
}

/// The transpose of Rx(a) Ry(b) Rz(c), angles in degrees.
Mat3 rotationFromAngles(const Vec3& degrees, double pi = kRectifyPi);

}  // namespace tov
