// Medians of 8-bit planes. Source and destination have one size and don't overlap; the result doesn't depend
// on the pool.
#pragma once

#include <cstdint>

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

/// dst(x, y) = the median of the k x k values around src(x, y), edge pixels repeated outside; k is odd.
/// Invalid: an even k, or one whose half exceeds the width or the height.
Status medianFilter(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, int k);

/// The 3 x 3 median of each of `channels` interleaved channels; the planes' width counts bytes.
void median3x3(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, int channels = 1);

/// The same by the number of channels: any, and two.
inline constexpr auto& median3x3MultiChannel = median3x3;
inline void median3x3Interleaved2(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    median3x3(pool, src, dst, 2);
}

/// The 5 x 5 median, for planes of any size.
void median5x5Net(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);

/// Removes single-pixel outliers: the median of a pixel and its four direct neighbours. The image is mirrored
/// about its edge pixels.
void u8NeighbourPassMT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);

/// Gentler still: the median of a pixel, its right and its lower neighbour. The last row takes the row above
/// as its lower neighbour, the last column stays as it is.
void u8NeighbourPassMT2(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);

}  // namespace tov
