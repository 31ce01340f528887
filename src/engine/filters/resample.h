// Resampling of small grain and noise fields that are laid over a picture as endless tiles. Each direction is
// a two-tap kernel; the steep one extrapolates a little, so that the grain keeps its contrast.
//
//     A: (-93 s(k - 1) + 605 s(k)) / 512      at k + 0.18
//     B: (162 s(k) + 350 s(k + 1)) / 512      at k + 0.68
//
// The destination's first row follows its last one, and the first column the last one. Where the source is
// smaller than its share of the destination, `fill` stands in for what is missing. Results are rounded down
// and clamped to 0..255.
#pragma once

#include <cstdint>

#include "base/plane.h"
#include "tovalin/parallel.h"

namespace tov {

/// Doubles the size: A gives the even, B the odd rows and columns. `dst` has even sides, at least twice those
/// of `src`.
void resample2xU8(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, uint8_t fill);

/// Keeps the size: A everywhere. `dst` is at least as large as `src`.
void resample1xU8(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, uint8_t fill);

}  // namespace tov
