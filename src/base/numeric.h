// Number conversions whose result the language leaves open, with the result of the Arm processors
// that the library was tuned on, and the small rounding helpers that pixel code needs everywhere.
#pragma once

#include <cstdint>
#include <limits>
#include <type_traits>

namespace tov {

/// Float to integer: truncates toward zero, saturates at the range of T, NaN gives 0.
/// Use it wherever the value isn't known to fit.
template <class T, class F>
constexpr T truncSat(F x) {
    static_assert(std::is_integral_v<T> && std::is_floating_point_v<F>);
    // The largest T may not be exact in F; its successor, a power of two, is.
    constexpr F above = F(std::numeric_limits<T>::max() / 2 + 1) * F(2);
    constexpr F lowest = F(std::numeric_limits<T>::min());
    if constexpr (std::numeric_limits<T>::digits <= std::numeric_limits<F>::digits) {
        // Both limits are exact, so what is cast always fits, and loops run in vectors.
        x = x == x ? x : F(0);
        x = x > lowest ? x : lowest;
        return static_cast<T>(x < above - 1 ? x : above - 1);
    }
    if (!(x == x)) return 0;
    if (x >= above) return std::numeric_limits<T>::max();
    if (x <= lowest) return std::numeric_limits<T>::min();
    return static_cast<T>(x);
}

/// The nearest number of single precision. A plain cast there and back is one that some compilers leave out
/// when they handle two neighbours as a vector, so builds would store different values.
inline double narrow(double x) {
    const volatile float rounded = static_cast<float>(x);
    return rounded;
}

/// Integer division that gives 0 for b = 0.
template <class T>
constexpr T div0(T a, T b) {
    static_assert(std::is_integral_v<T>);
    return b == 0 ? T(0) : T(a / b);
}

/// Clamps an integer to 0..255.
constexpr uint8_t clampU8(int x) { return static_cast<uint8_t>(x < 0 ? 0 : x > 255 ? 255 : x); }

template <class T>
constexpr T clampTo(T x, T low, T high) {
    return x < low ? low : x > high ? high : x;
}

/// Rounds up to a multiple of `unit`.
template <class T>
constexpr T roundUp(T x, T unit) {
    return (x + unit - 1) / unit * unit;
}

}  // namespace tov
