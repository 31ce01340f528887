// The means over square windows that the guided filter works with, as planes of their own. No stage calls
// them: the filter takes them row by row.
#pragma once

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

/// The mean of the (2 radius + 1)^2 window around every pixel, edge pixels repeated outside. `means` isn't
/// `src`. T is uint8_t, uint16_t or float; the radius is at most 90.
template <class T>
Status guidedFilterBoxMean(QcvParallelPool* pool, Plane<const T> src, Plane<float> means, int radius);

inline constexpr auto& guidedFilterBoxMeanU8 = guidedFilterBoxMean<uint8_t>;
inline constexpr auto& guidedFilterBoxMeanU16 = guidedFilterBoxMean<uint16_t>;
inline constexpr auto& guidedFilterBoxMeanF32 = guidedFilterBoxMean<float>;

}  // namespace tov
