/*
 * Writes the mean of the window around each pixel into a plane of its own. It gives forWindowMeans
 * one quantity to average, the pixel itself, and copies each finished row of means out.
 */
#include "engine/variants/guided_box_mean.h"

#include <algorithm>

#include "engine/filters/window_means.h"

namespace tov {

// Integers are summed exactly: at radius 90 a window of 16-bit pixels adds up to at most 181 * 181
// * 65535 = 2146992135, which fits uint32_t.
template <class T>
Status guidedFilterBoxMean(QcvParallelPool* pool, Plane<const T> src, Plane<float> means, int radius) {
    using Sum = std::conditional_t<std::is_integral_v<T>, uint32_t, float>;
    const auto values = [=](auto, int y) { return [row = src.row(y)](int x) { return Sum{row[x]}; }; };
    return forWindowMeans<1, Sum>(
        pool, {src.width, src.height, radius}, values,
        [=](int y, const float* const* row) { std::copy_n(row[0], src.width, means.row(y)); });
}

// The body is visible only here, so other types need a line of their own.
template Status guidedFilterBoxMean(QcvParallelPool*, Plane<const uint8_t>, Plane<float>, int);
template Status guidedFilterBoxMean(QcvParallelPool*, Plane<const uint16_t>, Plane<float>, int);
template Status guidedFilterBoxMean(QcvParallelPool*, Plane<const float>, Plane<float>, int);

}  // namespace tov
