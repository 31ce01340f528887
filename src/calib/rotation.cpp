/*
 * Turns rotation vectors into matrices and back, with derivatives on request, and builds matrices
 * from three angles in degrees. The way back first replaces its input by the nearest orthogonal
 * matrix, then reads the axis from the skew part and the angle from the trace, with a path of its
 * own near half a turn. The exported functions at the end unpack the records and choose float or
 * double; no state is kept between calls.
 */
#include "calib/rotation.h"

#include <algorithm>
#include <cmath>

#include "calib/svd.h"
#include "tovalin/toolkit/smallmat.h"

namespace tov {
namespace {

/// The derivatives of [r]x by r0, r1 and r2, and of the skew part's vector by the elements of a matrix.
constexpr int kSkew[3][9] = {
    {0, 0, 0, 0, 0, -1, 0, 1, 0}, {0, 0, 1, 0, 0, 0, -1, 0, 0}, {0, -1, 0, 1, 0, 0, 0, 0, 0}};

/// U V^T of the decomposition is the orthogonal matrix that comes nearest.
template <class T>
void nearestRotation(const T from[9], T r[9]) {
    T u[9], v[9], w[3], work[3];
    // decompose overwrites its input with U, so it gets a copy and `from` stays as it was.
    std::copy_n(from, 9, u);
    decompose(u, 3, 3, w, v, work);
    for (int i = 0; i < 9; ++i) {
        const T *const a = u + i / 3 * 3, *const b = v + i % 3 * 3;
        r[i] = a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
    }
}

/// Half a turn about an axis: the skew part vanishes, the axis is in the symmetric one, its signs in the
/// products.
template <class T>
void axisOfHalfTurn(const T r[9], T axis[3]) {
    // Here r = 2 u u^T - I, so a diagonal element of -0.28 gives 0.6. Rounding may leave the sum
    // just below 0, where the root would be NaN.
    for (int i = 0; i < 3; ++i) axis[i] = std::sqrt(std::max((r[4 * i] + 1) * T{0.5}, T{0}));
    if (r[1] < 0) axis[1] = -axis[1];
    if (r[2] < 0) axis[2] = -axis[2];
    // The signs so far rest on products with axis[0]. Where that is the smallest, r[5] decides
    // between the other two: for (0, 0.6, -0.8), r[1] and r[2] are 0 and r[5] is -0.96, so axis[2]
    // turns negative.
    const T x = std::fabs(axis[0]);
    if (x < std::fabs(axis[1]) && x < std::fabs(axis[2]) && (axis[1] * axis[2] > 0) != (r[5] > 0))
        axis[2] = -axis[2];
}

}  // namespace

template <class T>
void rotationFromVector(const T vector[3], T r[9], T* jacobian) {
    const T angle = std::sqrt(vector[0] * vector[0] + vector[1] * vector[1] + vector[2] * vector[2]);
    // Too short to divide by: u becomes 0 and r exactly the identity.
    const bool none = angle < static_cast<T>(2.220446049250313e-16);
    const T by = none ? 0 : 1 / angle, u[3] = {vector[0] * by, vector[1] * by, vector[2] * by};
    const T c = none ? 1 : std::cos(angle), s = none ? 0 : std::sin(angle), c1 = 1 - c;
    const T skew[9] = {0, -u[2], u[1], u[2], 0, -u[0], -u[1], u[0], 0};
    for (int k = 0; k < 9; ++k) r[k] = (k % 4 == 0 ? c : 0) + c1 * u[k / 3] * u[k % 3] + s * skew[k];
    if (!jacobian) return;

    // The limits of sin(t) / t and (1 - cos(t)) / t leave [r]x alone where there is no angle.
    const T sByAngle = none ? 1 : s / angle, c1ByAngle = none ? 0 : c1 / angle;
    for (int i = 0; i < 3; ++i) {
        for (int k = 0; k < 9; ++k) {
            const int row = k / 3, column = k % 3;
            const T square = (row == i ? u[column] : 0) + (column == i ? u[row] : 0);
            jacobian[9 * i + k] = (row == column ? -s * u[i] : 0) +
                                  (s - 2 * c1ByAngle) * u[i] * u[row] * u[column] + c1ByAngle * square +
                                  (c - sByAngle) * u[i] * skew[k] + sByAngle * static_cast<T>(kSkew[i][k]);
        }
    }
}

template <class T>
void vectorFromRotation(const T matrix[9], T vector[3], T* jacobian) {
    T r[9];
    nearestRotation(matrix, r);
    // Twice the sine times the axis. A quarter turn about z has r[3] = 1 and r[1] = -1, hence skew
    // = (0, 0, 2) and sine = 1.
    const T skew[3] = {r[7] - r[5], r[2] - r[6], r[3] - r[1]};
    const T sine = std::sqrt((skew[0] * skew[0] + skew[1] * skew[1] + skew[2] * skew[2]) * T{0.25});
    // Rounding can push the trace out of the range of acos, which would then return NaN.
    const T cosine = std::clamp((r[0] + r[4] + r[8] - 1) * T{0.5}, T{-1}, T{1});
    const T angle = std::acos(cosine);

    // vector = factor * skew, where the factor depends on the diagonal alone.
    T factor = 0, byDiagonal = 0, bySkew = 0;
    // The negated test lets NaN in as well, so that it shows in the vector. byDiagonal is the
    // derivative of t / (2 sin(t)) by one diagonal element, with cos(t) taken from the trace.
    if (!(sine < T(1e-5))) {
        factor = bySkew = angle / (2 * sine);
        byDiagonal = (angle * cosine / sine - 1) / (4 * sine * sine);
    } else if (cosine > 0) {
        // Next to no turn the vector is set to 0, but its derivatives keep the limit of t / (2
        // sin(t)), one half.
        bySkew = T{0.5};
    }
    for (int i = 0; i < 3; ++i) vector[i] = factor * skew[i];
    if (sine < T(1e-5) && !(cosine > 0)) {
        T axis[3];
        axisOfHalfTurn(r, axis);
        const T length = std::sqrt(axis[0] * axis[0] + axis[1] * axis[1] + axis[2] * axis[2]);
        for (int i = 0; i < 3; ++i) vector[i] = axis[i] * angle / length;
    }
    for (int i = 0; jacobian && i < 27; ++i)
        jacobian[i] =
            bySkew * static_cast<T>(kSkew[i / 9][i % 9]) + (i % 9 % 4 == 0 ? byDiagonal * skew[i / 9] : 0);
}

template void rotationFromVector(const float*, float*, float*);
template void rotationFromVector(const double*, double*, double*);
template void vectorFromRotation(const float*, float*, float*);
template void vectorFromRotation(const double*, double*, double*);

Mat3 rotationFromAngles(const Vec3& degrees, double pi) {
    const Vec3 a = {degrees[0] / 180 * pi, degrees[1] / 180 * pi, degrees[2] / 180 * pi};
    const double sa = std::sin(a[0]), ca = std::cos(a[0]), sb = std::sin(a[1]), cb = std::cos(a[1]);
    const double sc = std::sin(a[2]), cc = std::cos(a[2]);
    return {{cb * cc, ca * sc + sa * sb * cc, sa * sc - ca * sb * cc, -cb * sc, ca * cc - sa * sb * sc,
             ca * sb * sc + sa * cc, sb, -sa * cb, ca * cb}};
}

}  // namespace tov

// Passes kRecordPi because the default is the other pi. Angles (0, 0, 90) give about (0, 0,
// -1.5708), negative since the matrix is a transpose.
void KSSC_Angle2Rad_Convert(double a, double b, double c, double vector[3]) {
    const tov::Vec3 v = vectorFromRotation(tov::rotationFromAngles({a, b, c}, tov::kRecordPi));
    std::copy(v.begin(), v.end(), vector);
}

// Turning back around the axes in the opposite order undoes a rotation.
void KSSC_Angle2Rad_Convert2(double a, double b, double c, double vector[3]) {
    // The transpose reverses order and signs, so the result is the vector of Rz(a) Ry(b) Rx(c).
    KSSC_Angle2Rad_Convert(-c, -b, -a, vector);
}

void rotationToVectorSvd(const _tag_Matrix3* r, double vector[3]) {
    tov::vectorFromRotation(r->m, vector, static_cast<double*>(nullptr));
}
// Only the data pointer of `jacobian` is used: it needs room for 27 elements, and its rows and
// cols are neither checked nor set.
void tovRodriguesMat2Vec(const float r[9], float vector[3], tag_TovMatf* jacobian) {
    tov::vectorFromRotation(r, vector, jacobian ? jacobian->data : nullptr);
}

void tovRodriguesVec2Mat(const double vector[3], _tag_Matrix3* r, tag_TovMat* jacobian) {
    tov::rotationFromVector(vector, r->m, jacobian ? jacobian->data : nullptr);
}
void tovRodriguesVec2Mat(const float vector[3], float r[9], tag_TovMatf* jacobian) {
    tov::rotationFromVector(vector, r, jacobian ? jacobian->data : nullptr);
}
