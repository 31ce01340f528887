// Vectors on the compiler's own vector types, for the few loops that the compiler doesn't vectorise by
// itself. They become Neon on Arm and SSE or AVX on x86-64. Arithmetic, comparison and shift operators
// work lane by lane; a comparison gives lanes of all ones or all zeros of the same width.
#pragma once

#include <cstdint>
#include <cstring>
#include <type_traits>

namespace tov {

template <class T, int N>
struct VecOf {
    typedef T type __attribute__((vector_size(N * sizeof(T))));
};
template <class T, int N>
using Vec = typename VecOf<T, N>::type;

using f32x4 = Vec<float, 4>;
using f32x8 = Vec<float, 8>;
using i32x4 = Vec<int32_t, 4>;
using i32x8 = Vec<int32_t, 8>;
using u32x8 = Vec<uint32_t, 8>;
using i16x8 = Vec<int16_t, 8>;
using i16x16 = Vec<int16_t, 16>;
using u16x8 = Vec<uint16_t, 8>;
using u16x16 = Vec<uint16_t, 16>;
using u8x16 = Vec<uint8_t, 16>;
using u8x32 = Vec<uint8_t, 32>;

/// Unaligned load and store.
template <class V>
inline V load(const void* p) {
    V v;
    std::memcpy(&v, p, sizeof v);
    return v;
}
template <class V>
inline void store(void* p, V v) {
    std::memcpy(p, &v, sizeof v);
}

/// Has memory fetched that will be read soon, but where the processor doesn't expect it.
inline void prefetch(const void* p) { __builtin_prefetch(p); }

template <class V, class T>
inline V splat(T x) {
    return V{} + static_cast<std::remove_reference_t<decltype(V{}[0])>>(x);
}

/// Lanes of `a` where the comparison result `mask` is set, else of `b`.
template <class M, class V>
inline V select(M mask, V a, V b) {
    return mask ? a : b;
}
template <class V>
inline V vmin(V a, V b) {
    return a < b ? a : b;
}
template <class V>
inline V vmax(V a, V b) {
    return a > b ? a : b;
}

/// The lower and the upper half of the lanes.
template <class V>
inline auto halves(V v) {
    struct {
        Vec<std::remove_reference_t<decltype(v[0])>, sizeof v / sizeof v[0] / 2> low, high;
    } both;
    static_assert(sizeof both == sizeof v);
    std::memcpy(&both, &v, sizeof v);
    return both;
}

/// The smallest lane of 16 or 32 bytes.
template <class V>
[[gnu::always_inline]] inline auto lowestLane(V v) {
#if __has_builtin(__builtin_reduce_min)
    return __builtin_reduce_min(v);
#else
    // GCC would compare one lane after the other.
    if constexpr (sizeof v == 32) {
        const auto [low, high] = halves(v);
        return lowestLane(vmin(low, high));
    } else {
        using Wide = Vec<uint64_t, 2>;
        const auto with = [&](Wide other) { v = vmin(v, reinterpret_cast<V>(other)); };
        const auto wide = reinterpret_cast<Wide>(v);
        with(__builtin_shufflevector(wide, wide, 1, 0));
        for (int bits = 32; bits >= 8 * static_cast<int>(sizeof v[0]); bits /= 2)
            with(reinterpret_cast<Wide>(v) >> bits);
        return v[0];
    }
#endif
}

/// Converts lane by lane, as a cast of each lane would.
template <class To, class From>
inline To convert(From v) {
    return __builtin_convertvector(v, To);
}

}  // namespace tov
