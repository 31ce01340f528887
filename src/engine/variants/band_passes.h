// Small passes over level maps beside those of engine/refocus/layer_passes.h: which groups of pixels are
// alike and where levels jump. A blur that handles several pixels at once can go by them.
#pragma once

#include <cstdint>

#include "base/plane.h"
#include "tovalin/parallel.h"

namespace tov {

/// For each four pixels of a row one of `flags`: 0 where none is more than one level from their rounded mean,
/// else 255. Pixels left over at a row's end belong to no group.
void flatAreaMapMT(QcvParallelPool* pool, Plane<const uint8_t> levels, Plane<uint8_t> flags);
/// The same with 0 only where all four are equal.
void nonUniformAreaMapMT(QcvParallelPool* pool, Plane<const uint8_t> levels, Plane<uint8_t> flags);
/// For each eight pixels: 255 where any isn't 0.
void nonZeroGroupMap(Plane<const uint8_t> map, Plane<uint8_t> flags);

/// 255 where `lowest` is below twice the threshold and the level lies more than the threshold above it.
void diffThresholdMaskFixedMT(QcvParallelPool* pool, Plane<const uint8_t> lowest, Plane<const uint8_t> levels,
                              int threshold, Plane<uint8_t> jumpMask);

/// Writes `src`, smoothed by 1 2 1 in both directions, to the pixels of `dst` under the mask. The outermost
/// rows and columns stay.
void smoothUnderMaskMT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<const uint8_t> mask,
                       Plane<uint8_t> dst);

/// weights = 255 - fraction / 64 for levels that both tables call sharp, by bit 15, else 0. Each table has
/// 256 entries. Does the rows that it is given.
void tableLookupMaskBand(Plane<const uint8_t> levels, const uint16_t* first, const uint16_t* second,
                         const uint16_t* fraction, Plane<uint8_t> weights);

}  // namespace tov
