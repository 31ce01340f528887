// The same small function for every pixel of one or more planes.
//
//     mapPixels(pool, mask, first, second, [](uint8_t a, uint8_t b) { return a & b; });
#pragma once

#include <algorithm>

#include "base/independent.h"
#include "base/plane.h"
#include "imgproc/parallel/bands.h"

namespace tov {

namespace detail {

template <class T, class F, class... S>
void mapRow(T* out, int width, F f, const S*... in) {
    // The output may be one of the inputs, but only at the same pixel, which is read before it is written.
    TOV_INDEPENDENT
    for (int x = 0; x < width; ++x) out[x] = static_cast<T>(f(in[x]...));
}

template <class T, class F, class... S>
void mapPlanes(QcvParallelPool* pool, Plane<T> dst, F f, Plane<S>... srcs) {
    const int width = std::min({dst.width, srcs.width...}), height = std::min({dst.height, srcs.height...});
    // Rows without gaps are one long row: no ends of rows that don't fill a vector.
    const auto packed = [=](const auto& p) {
        return p.pitch == ptrdiff_t{width} * ptrdiff_t{sizeof *p.data};
    };
    const bool oneRow = packed(dst) && (packed(srcs) && ...);
    forBands(pool, height, bands(8), [&](int first, int end, int) {
        if (oneRow) return mapRow(dst.row(first), (end - first) * width, f, srcs.row(first)...);
        for (int y = first; y < end; ++y) mapRow(dst.row(y), width, f, srcs.row(y)...);
    });
}

}  // namespace detail

/// dst(x, y) = f(a(x, y), ...) wherever all planes have a pixel. `dst` may be one of the sources.
template <class T, class A, class F>
void mapPixels(QcvParallelPool* pool, Plane<T> dst, Plane<A> a, F f) {
    detail::mapPlanes(pool, dst, f, a);
}
template <class T, class A, class B, class F>
void mapPixels(QcvParallelPool* pool, Plane<T> dst, Plane<A> a, Plane<B> b, F f) {
    detail::mapPlanes(pool, dst, f, a, b);
}
template <class T, class A, class B, class C, class F>
void mapPixels(QcvParallelPool* pool, Plane<T> dst, Plane<A> a, Plane<B> b, Plane<C> c, F f) {
    detail::mapPlanes(pool, dst, f, a, b, c);
}

template <class T>
void copyPlane(QcvParallelPool* pool, Plane<const T> src, Plane<T> dst) {
    detail::mapPlanes(
        pool, dst, [](T p) { return p; }, src);
}

}  // namespace tov
