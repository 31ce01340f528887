// The domain transform in single steps, for callers that smooth several images along one guide, or along
// distances that come from elsewhere. No stage calls them.
//
//     domainDistanceMT(pool, guide, across, down, ratio);
//     domainRowAccumulateMT(pool, across);
//     domainColumnAccumulateMT(pool, down);
//     domainBoxPassU8(pool, image, turned, across, radius);
#pragma once

#include <cstdint>
#include <type_traits>

#include "base/plane.h"
#include "tovalin/parallel.h"

namespace tov {

/// The steps 1 + ratio |difference|, rounded down, from each pixel's left neighbour (`across`) and from the
/// one above it (`down`), and 1 where there is none. Steps are at most 32767, more than any window reaches.
void domainDistanceMT(QcvParallelPool* pool, Plane<const uint8_t> guide, Plane<uint16_t> across,
                      Plane<uint16_t> down, float ratio);

/// Sums steps up to positions in place, along the rows or down the columns. They may wrap around.
void domainRowAccumulateMT(QcvParallelPool* pool, Plane<uint16_t> steps);
void domainColumnAccumulateMT(QcvParallelPool* pool, Plane<uint16_t> steps);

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
