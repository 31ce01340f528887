// Box means and diamond morphology of the HDR stages, in place, and planes of callers.
#pragma once

#include <algorithm>

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"
#include "tovalin/types.h"

namespace tov {

/// A caller's plane, whose pitch counts elements.
template <class T>
Plane<T> planeOf(T* data, int width, int height, int pitch) {
    return {data, width, height, ptrdiff_t{pitch} * ptrdiff_t{sizeof(T)}};
}

enum class BoxGain {
    mean,
    twice,  ///< twice the mean, at most 255; of 16 bits, at most 256
    raise,  ///< the larger of the pixel and the mean; 8 bits only
};

/// Means over (2 radius + 1)^2 pixels, edge pixels repeated outside: (S K + 2^15) >> 16 with K = 2^16 /
/// (2 radius + 1)^2 rounded, so that large windows come out up to 2 % too bright. The signed form divides.
Status KME_BoxBlur_Byte(QcvParallelPool* pool, Plane<uint8_t> plane, int radius,
                        BoxGain gain = BoxGain::mean);
Status KME_BoxBlur_Int8(QcvParallelPool* pool, Plane<int8_t> plane, int radius);
Status KME_BoxBlur_Int16(QcvParallelPool* pool, Plane<int16_t> plane, int radius,
                         BoxGain gain = BoxGain::mean);

/// 255 where a set pixel lies at most `n` steps along rows and columns away, else 0. Nothing is set outside.
/// An `n` outside 1 to 253 changes nothing; so for KME_Erode_N.
void KME_Dilate_N(Plane<uint8_t> plane, int n);
/// 255 where every clear pixel lies more than `n` steps away, else 0. Everything is clear outside.
void KME_Erode_N(Plane<uint8_t> plane, int n);

/// Gives every pixel outside the rectangle the value of the nearest one inside. An empty rectangle changes
/// nothing.
template <class T>
void hdrFillOutsideRect(Plane<T> plane, __tag_rect inside) {
    inside = {std::max(inside.left, 0), std::max(inside.top, 0), std::min(inside.right, plane.width),
              std::min(inside.bottom, plane.height)};
    if (inside.left >= inside.right || inside.top >= inside.bottom) return;
    // Columns first, so that corners take the nearest corner inside.
    for (int y = inside.top; y < inside.bottom; ++y) {
        T* const row = plane.row(y);
        std::fill(row, row + inside.left, row[inside.left]);
        std::fill(row + inside.right, row + plane.width, row[inside.right - 1]);
    }
    for (int y = 0; y < plane.height; ++y)
        if (y < inside.top || y >= inside.bottom)
            std::copy_n(plane.row(y < inside.top ? inside.top : inside.bottom - 1), plane.width,
                        plane.row(y));
}

}  // namespace tov
