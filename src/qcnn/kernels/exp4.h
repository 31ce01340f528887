// Exponential and logarithm of all lanes of a vector, right to about 7 digits. Each lane is computed alone,
// so results don't depend on the vector's width.
#pragma once

#include <bit>

#include "tensor/lanes.h"

namespace tov {

template <class V>
using IntsOf = decltype(V{} < V{});

template <class V>
inline V exp4(V x) {
    constexpr float kMost = 88.3762626647949f;
    x = vmax(vmin(x, V{} + kMost), V{} - kMost);
    // 2^n times the exponential of what remains
    const V scaled = x * 1.44269504088896341f + 0.5f;
    V n = convert<V>(convert<IntsOf<V>>(scaled));
    n = select(n > scaled, n - 1.0f, n);
    x = x - n * 0.693359375f - n * -2.12194440e-4f;
    V p = x * 1.9875691500e-4f + 1.3981999507e-3f;
    p = p * x + 8.3334519073e-3f;
    p = p * x + 4.1665795894e-2f;
    p = p * x + 1.6666665459e-1f;
    p = p * x + 0.5f;
    const V y = (x + (x * x) * p) + 1.0f;
    return y * std::bit_cast<V>((convert<IntsOf<V>>(n) + 127) << 23);
}

/// NaN for x <= 0.
template <class V>
inline V log4(V x) {
    using I = IntsOf<V>;
    x = vmax(x, V{});
    const I bits = std::bit_cast<I>(x);
    V m = std::bit_cast<V>((bits & 0x007fffff) | 0x3f000000);
    V e = convert<V>((bits >> 23) - 127) + 1.0f;
    const I low = m < 0.707106781186547524f;
    e = select(low, e - 1.0f, e);
    m = select(low, (m - 1.0f) + m, m - 1.0f);
    const V z = m * m;
    V p = m * 7.0376836292e-2f - 1.1514610310e-1f;
    p = p * m + 1.1676998740e-1f;
    p = p * m - 1.2420140846e-1f;
    p = p * m + 1.4249322787e-1f;
    p = p * m - 1.6668057665e-1f;
    p = p * m + 2.0000714765e-1f;
    p = p * m - 2.4999993993e-1f;
    p = p * m + 3.3333331174e-1f;
    V y = e * -2.12194440e-4f + z * (p * m);
    y = y - z * 0.5f;
    const V result = e * 0.693359375f + (m + y);
    return select(x <= 0.0f, std::bit_cast<V>(I{} - 1), result);
}

/// group(i, V{}) for whole vectors of elements, then single(i) for the fewer than four that remain.
template <class Group, class Single>
inline void inGroups(int n, Group group, Single single) {
    int i = 0;
    for (; i + kLanes <= n; i += kLanes) group(i, Lanes{});
    for (; i + 4 <= n; i += 4) group(i, f32x4{});
    for (; i < n; ++i) single(i);
}

}  // namespace tov
