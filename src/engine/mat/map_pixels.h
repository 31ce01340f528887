// The same small function for every pixel of one or more planes.
//
//     mapPixels(pool, mask, [](uint8_t a, uint8_t b) { return a & b; }, first, second);
#pragma once

#include "base/plane.h"
#include "imgproc/parallel/bands.h"

namespace tov {

namespace detail {
template <class T, class F, class... S>
inline void mapRow(T* out, int width, F f, const S*... in) {
    // The output may be one of the inputs: each pixel is read before it is written.
#pragma GCC ivdep
    for (int x = 0; x < width; ++x) out[x] = static_cast<T>(f(in[x]...));
}
}  // namespace detail

/// dst(x, y) = f(srcs(x, y)...). The sources are at least as large as `dst`, which may be one of them.
template <class T, class F, class... S>
void mapPixels(QcvParallelPool* pool, Plane<T> dst, F f, Plane<S>... srcs) {
    forBands(pool, dst.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) detail::mapRow(dst.row(y), dst.width, f, srcs.row(y)...);
    });
}

}  // namespace tov
