// What the filters with a small fixed window share: the passes over the image and what happens at its edge.
//
// A kernel is a struct with a `radius` and an operator()(const T* centre, ptrdiff_t stride) that computes one
// output; `stride` leads to the next sample down, or along, the window.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>

namespace tov {

/// Applies the kernel to the samples [0, count) of a row.
template <class T, class Kernel>
inline void filterSamples(const T* __restrict src, T* __restrict dst, int count, ptrdiff_t stride,
                          Kernel kernel) {
    for (int x = 0; x < count; ++x) dst[x] = kernel(src + x, stride);
}

/// Filters down the columns from `src` into `tmp`, then along the rows from `tmp` into `dst`, which may be
/// `src`. Each pass copies the outermost `radius` rows or columns. Rows have no gaps.
template <class T, class Kernel>
void filterSeparable(const T* src, T* dst, T* tmp, int width, int height, Kernel kernel) {
    constexpr int r = Kernel::radius;
    const size_t rowBytes = sizeof(T) * static_cast<size_t>(width);
    for (int y = 0; y < height; ++y) {
        const T* const from = src + ptrdiff_t{y} * width;
        T* const to = tmp + ptrdiff_t{y} * width;
        if (y < r || y >= height - r) {
            std::memcpy(to, from, rowBytes);
        } else {
            filterSamples(from, to, width, width, kernel);
        }
    }
    const int edge = std::min(r, width), inner = width - 2 * r;
    for (int y = 0; y < height; ++y) {
        const T* const from = tmp + ptrdiff_t{y} * width;
        T* const to = dst + ptrdiff_t{y} * width;
        std::copy_n(from, edge, to);
        if (inner > 0) filterSamples(from + r, to + r, inner, 1, kernel);
        std::copy_n(from + width - edge, edge, to + width - edge);
    }
}

/// Filters in one pass; the outermost `radius` rows and columns are copied. Pitches count samples.
template <class T, class Kernel>
void filterDirect(const T* src, T* dst, int width, int height, ptrdiff_t srcPitch, ptrdiff_t dstPitch,
                  Kernel kernel) {
    constexpr int r = Kernel::radius;
    for (int y = 0; y < height; ++y) {
        const T* const from = src + y * srcPitch;
        T* const to = dst + y * dstPitch;
        if (y < r || y >= height - r || width <= 2 * r) {
            std::copy_n(from, width, to);
            continue;
        }
        std::copy_n(from, r, to);
        filterSamples(from + r, to + r, width - 2 * r, srcPitch, kernel);
        std::copy_n(from + width - r, r, to + width - r);
    }
}

}  // namespace tov
