// The arithmetic of the guided filter, pixel by pixel: its loops over rows are made of these. Operations stay
// in this order, so that results are the same everywhere.
#pragma once

#include <cmath>
#include <cstdint>

#include "engine/filters/unroll.h"

namespace tov {

/// Symmetric matrices are kept as their upper triangle, 00 01 02 11 12 22: element [a][b], and back. A single
/// channel uses the first one.
inline constexpr int kTriangleElement[3][3] = {{0, 1, 2}, {1, 3, 4}, {2, 4, 5}};
inline constexpr int kTriangleRow[6] = {0, 0, 0, 1, 1, 2};
inline constexpr int kTriangleColumn[6] = {0, 1, 2, 1, 2, 2};

constexpr int triangleSize(int channels) { return channels * (channels + 1) / 2; }

/// The products of two rows.
inline auto guidedFilterMultiplyU8(const uint8_t* a, const uint8_t* b) {
    return [a, b](int x) { return uint32_t{a[x]} * b[x]; };
}

/// From means: that of the product, and those of the factors.
inline float guidedFilterCovariance(float product, float meanA, float meanB) {
    return product - meanA * meanB;
}
inline float guidedFilterVariance(float square, float mean, float eps) {
    return guidedFilterCovariance(square, mean, mean) + eps;
}

/// Inverts the matrices of one row in place; one without an inverse becomes its adjugate.
inline void guidedFilterInvertCovariance(float* const (&rows)[1], int count) {
    for (int x = 0; x < count; ++x) rows[0][x] = 1.0f / rows[0][x];
}

inline void guidedFilterInvertCovariance(float* const (&rows)[6], int count) {
    const auto [s00, s01, s02, s11, s12, s22] = rows;
    for (int x = 0; x < count; ++x) {
        const float a = s00[x], b = s01[x], c = s02[x], d = s11[x], e = s12[x], f = s22[x];
        const float t0 = d * f - e * e, t1 = c * e - b * f, t2 = b * e - c * d;
        const float determinant = c * t2 + (b * t1 + a * t0);
        const float g = std::abs(determinant) <= 1e-6f ? 1.0f : 1.0f / determinant;
        s00[x] = t0 * g;
        s01[x] = t1 * g;
        s02[x] = t2 * g;
        s11[x] = (a * f - c * c) * g;
        s12[x] = (b * c - a * e) * g;
        s22[x] = (a * d - b * b) * g;
    }
}

/// a of guide channel `c`, from the input's covariances with all of them and the inverse matrices of the row.
template <int c, int channels>
float guidedFilterCoeffA(const float (&covariance)[channels], const float* const* inverse, int x) {
    float a = covariance[0] * inverse[kTriangleElement[c][0]][x];
    unroll<channels - 1>([&](auto k) { a += covariance[k + 1] * inverse[kTriangleElement[c][k + 1]][x]; });
    return a;
}

/// b, from the input's mean.
template <int channels>
float guidedFilterCoeffB(float mean, const float (&a)[channels], const float* const* guideMean, int x) {
    float b = mean;
    unroll<channels>([&](auto c) { b -= a[c] * guideMean[c][x]; });
    return b;
}

/// q = a I + b at column x. coefficient(k, x) gives a for each guide channel, then b.
template <int channels, class Coefficient>
float guidedFilterCombine(Coefficient coefficient, const uint8_t* const (&guide)[channels], int x) {
    float q = coefficient(channels, x);
    unroll<channels>([&](auto c) { q += coefficient(c, x) * static_cast<float>(guide[c][x]); });
    return q;
}

/// Rounded and clamped; what isn't a number becomes 0.
inline uint8_t guidedFilterToU8(float q) {
    q += 0.5f;
    q = q > 0 ? q : 0;
    return static_cast<uint8_t>(static_cast<int>(q < 255 ? q : 255));
}

}  // namespace tov
