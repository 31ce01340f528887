// 3 x 3 matrices, row by row, and 3-vectors: homographies, rotations, corrections. Nearly all are of doubles.
#pragma once

#include <array>
#include <cfloat>
#include <cmath>

namespace tov {

// Vectors are columns, multiplied from the right, so a 2D point goes in as (x, y, 1). The type is
// an aggregate, which lets the functions below return nine braced values in row order.
template <class T>
struct Matrix3 {
    using Vector = std::array<T, 3>;

    // The identity unless values are given.
    std::array<T, 9> m = {1, 0, 0, 0, 1, 0, 0, 0, 1};

    T& operator()(int row, int column) { return m[static_cast<size_t>(3 * row + column)]; }
    T operator()(int row, int column) const { return m[static_cast<size_t>(3 * row + column)]; }
    // Compares exactly, without a tolerance for rounding.
    bool operator==(const Matrix3&) const = default;

    static constexpr Matrix3 translation(T x, T y) { return {{1, 0, x, 0, 1, y, 0, 0, 1}}; }
    static constexpr Matrix3 scale(T x, T y) { return {{x, 0, 0, 0, y, 0, 0, 0, 1}}; }

    // The right factor acts first: translation(5, 0) * scale(2, 2) takes (1, 1, 1) to (2, 2, 1)
    // and then to (7, 2, 1).
    friend Matrix3 operator*(const Matrix3& a, const Matrix3& b) {
        Matrix3 c;
        for (int i = 0; i < 3; ++i) {
            for (int j = 0; j < 3; ++j) c(i, j) = a(i, 0) * b(0, j) + a(i, 1) * b(1, j) + a(i, 2) * b(2, j);
        }
        return c;
    }
    friend Vector operator*(const Matrix3& a, const Vector& v) {
        return {a(0, 0) * v[0] + a(0, 1) * v[1] + a(0, 2) * v[2],
                a(1, 0) * v[0] + a(1, 1) * v[1] + a(1, 2) * v[2],
                a(2, 0) * v[0] + a(2, 1) * v[1] + a(2, 2) * v[2]};
    }
    friend Matrix3 transposed(const Matrix3& a) {
        return {{a.m[0], a.m[3], a.m[6], a.m[1], a.m[4], a.m[7], a.m[2], a.m[5], a.m[8]}};
    }
    /// The inverse times the determinant.
    friend Matrix3 adjugate(const Matrix3& x) {
        const auto& a = x.m;
        return {{a[4] * a[8] - a[5] * a[7], a[2] * a[7] - a[1] * a[8], a[1] * a[5] - a[2] * a[4],
                 a[5] * a[6] - a[3] * a[8], a[0] * a[8] - a[2] * a[6], a[2] * a[3] - a[0] * a[5],
                 a[3] * a[7] - a[4] * a[6], a[1] * a[6] - a[0] * a[7], a[0] * a[4] - a[1] * a[3]}};
    }
};

using Mat3 = Matrix3<double>;
using Vec3 = Mat3::Vector;

/// A singular matrix gives its adjugate, without the division.
inline Mat3 inverse(const Mat3& x) {
    const auto& a = x.m;
    // Regrouping these terms can change the last bits of the result.
    const double det =
        (a[2] * a[3] * a[7] +
         (a[1] * a[5] * a[6] + ((a[0] * a[4] * a[8] - a[0] * a[5] * a[7]) - a[1] * a[3] * a[8]))) -
        a[2] * a[4] * a[6];
    // The limit is absolute, not relative to the entries: scale(1e-9, 1e-9) has the determinant
    // 1e-18 and counts as singular. For a homography the adjugate still maps points as the inverse
    // would, since a common factor cancels in the division by the third coordinate.
    const double f = std::fabs(det) > DBL_EPSILON ? 1 / det : 1;
    Mat3 b = adjugate(x);
    for (double& e : b.m) e *= f;
    return b;
}

inline Vec3 scaled(const Vec3& v, double s) { return {v[0] * s, v[1] * s, v[2] * s}; }
inline double dot(const Vec3& a, const Vec3& b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }
inline double length(const Vec3& v) { return std::sqrt(dot(v, v)); }
// Swapping the arguments flips the sign; parallel vectors give zero, up to rounding.
inline Vec3 cross(const Vec3& a, const Vec3& b) {
    return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
}

}  // namespace tov
