// Single passes of the domain transform over positions that the caller computes: for guides that aren't
// images, such as distances along a depth map. No stage calls them.
#pragma once

#include <cstdint>
#include <type_traits>

#include "base/plane.h"
#include "tovalin/parallel.h"

namespace tov {

enum class MeanRounding { nearest, down };

/// Along every row, each sample becomes the mean of those at positions from c - radius up to, but not
/// including, c + radius, with c its own position. `out` has the rows and columns of `in` exchanged, so that
/// a second call with the positions along the columns completes the filter.
///
/// Positions never decrease along a row. Those of 16 bits may wrap around, as long as the radius and the step
/// between two samples are below 2^15. Means of more than 100 samples are rounded to the nearest always.
template <class Sample, class Position, MeanRounding rounding = MeanRounding::nearest>
void domainBoxPass(QcvParallelPool* pool, Plane<const Sample> in, Plane<Sample> out,
                   Plane<const Position> positions,
                   std::conditional_t<std::is_floating_point_v<Position>, float, int> radius);

inline constexpr auto& domainBoxPassU8 = domainBoxPass<uint8_t, uint16_t>;
inline constexpr auto& domainBoxPassU8Trunc = domainBoxPass<uint8_t, uint16_t, MeanRounding::down>;
inline constexpr auto& domainBoxPassU16 = domainBoxPass<uint16_t, uint16_t>;
inline constexpr auto& domainBoxPassS16 = domainBoxPass<int16_t, int16_t, MeanRounding::down>;
inline constexpr auto& domainBoxPassF32 = domainBoxPass<float, float>;
/// For callers that always bring a pool.
inline constexpr auto& domainBoxPassU8MT = domainBoxPassU8;
inline constexpr auto& domainBoxPassU16MT = domainBoxPassU16;

}  // namespace tov
