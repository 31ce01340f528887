// Vectors of floats as wide as the processor's registers, for the arithmetic of the network engines. Wider
// ones would make the compiler take them apart on Arm.
#pragma once

#include <utility>

#include "base/vec.h"

/// The compiler keeps an array of vectors in registers only when the loops over it are unrolled.
#define TOV_UNROLL _Pragma("GCC unroll 16")

namespace tov {

/// body(0), ..., body(N - 1), each with its index as a constant.
template <int N, class Body>
[[gnu::always_inline]] inline void unrolled(Body&& body) {
    [&]<int... i>(std::integer_sequence<int, i...>) __attribute__((always_inline)) {
        (body(std::integral_constant<int, i>{}), ...);
    }
    (std::make_integer_sequence<int, N>{});
}

#ifdef __AVX__
inline constexpr int kLanes = 8;
#else
inline constexpr int kLanes = 4;
#endif
using Lanes = Vec<float, kLanes>;

/// Each lane x. Unlike an addition to zeros it keeps the sign of -0, and costs nothing.
[[gnu::always_inline]] inline Lanes lanesOf(float x) { return x - Lanes{}; }

/// Whether a product is rounded before it is added.
enum class Rounding { fused, separate };

/// a b + c. Without an instruction for it, the fused form is rounded twice as well: emulating it would take
/// a hundred times as long.
template <Rounding R, class V>
[[gnu::always_inline]] inline V multiplyAdd(V a, V b, V c) {
#if defined(__FMA__) || defined(__aarch64__)
    if constexpr (R == Rounding::fused) {
#ifdef __clang__
        // It would take the other form apart into halves of vectors.
#pragma clang fp contract(fast)
        return a * b + c;
#else
        V sum;
        constexpr int kCount = sizeof(V) / sizeof(float);
        TOV_UNROLL for (int i = 0; i < kCount; ++i) sum[i] = __builtin_fmaf(a[i], b[i], c[i]);
        return sum;
#endif
    }
#endif
    return a * b + c;
}

}  // namespace tov
