// Sums over planes of floats.
#pragma once

#include "base/vec.h"

namespace tov::nn::vector {

inline constexpr auto kItself = [](f32x4 x, int) { return x; };

/// result(p, the sum of f(element, p)) for planes p of n floats that lie `pitch` apart. Elements are dealt to
/// four sums in turn, up to the last multiple of `unit` (4 or 8); the rest follows one by one. Several planes
/// are summed at a time: one alone would wait for each addition.
template <int kPlanes = 4, class Result, class F = decltype(kItself)>
void forSums(const float* first, ptrdiff_t pitch, int planes, ptrdiff_t n, int unit, Result result,
             F f = kItself, int p = 0) {
    const ptrdiff_t whole = n / unit * unit;
    for (; p + kPlanes <= planes; p += kPlanes) {
        const float* const in = first + p * pitch;
        f32x4 lanes[kPlanes] = {};
        for (ptrdiff_t i = 0; i < whole; i += 4) {
            for (int k = 0; k < kPlanes; ++k) lanes[k] += f(load<f32x4>(in + k * pitch + i), p + k);
        }
        for (int k = 0; k < kPlanes; ++k) {
            float sum = lanes[k][0] + lanes[k][1] + lanes[k][2] + lanes[k][3];
            for (ptrdiff_t i = whole; i < n; ++i) sum += f(f32x4{in[k * pitch + i]}, p + k)[0];
            result(p + k, sum);
        }
    }
    if constexpr (kPlanes > 1) forSums<1>(first, pitch, planes, n, unit, result, f, p);
}

}  // namespace tov::nn::vector
