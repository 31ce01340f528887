// Census codes: each bit compares a pixel with one neighbour, so codes survive changes of brightness. Two
// views match where their codes differ in few bits.
//
// `src` is a window of a padded image: its neighbours outside the window exist, 2 pixels on every side for
// the 5 x 5 codes, 3 columns and 4 rows for the 9 x 7 ones. Codes are written inside `region`; the rest of
// dst stays. The first neighbour ends in the highest bit, and bit 0 is always 0.
#pragma once

#include "engine/postproc/disparity.h"
#include "tovalin/parallel.h"

namespace tov {

/// 24 neighbours in reading order, in bits 24 to 1: is the neighbour darker?
void censusTransformMT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint32_t> dst,
                       const Region& region);

/// The same question to the 62 neighbours of a 9 x 7 window, in bits 31 to 1 of two codes. `upper` has the
/// rows above, from the farthest, and the pixels to the left; `lower` the rows below, from the farthest, and
/// the pixels to the right, from the farthest.
void censusTransformDualMT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint32_t> upper,
                           Plane<uint32_t> lower, const Region& region);

/// Two bits for each neighbour of a 5 x 5 window, halved in the same way, in bits 24 to 1: isn't the
/// neighbour darker? and do the horizontal gradients of neighbour and pixel lie on different sides of the
/// mean gradient around the pixel? `gradient` (sobelXMT) and `mean` (boxMeanS16MT of it) are windows like
/// src.
void censusGradientSignMT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<const int16_t> gradient,
                          Plane<const int16_t> mean, Plane<uint32_t> upper, Plane<uint32_t> lower,
                          const Region& region);

/// By region: whole rows, and all rows inside their spans. The names above are for row lists.
inline constexpr auto& censusTransformFullMT = censusTransformMT;
inline constexpr auto& censusTransformRowSpansMT = censusTransformMT;
inline constexpr auto& censusTransformMT2 = censusTransformMT;
inline constexpr auto& censusTransformDualMT2 = censusTransformDualMT;
inline constexpr auto& censusGradientSignMT2 = censusGradientSignMT;
inline constexpr auto& censusTransformDualSpansMT = censusGradientSignMT;

}  // namespace tov
