// Medians of selected pixels. All other pixels of `dst` keep their values, so callers pass the map itself as
// `dst` and a copy of it as `src`. The planes don't overlap.
#pragma once

#include <cstdint>

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

/// Where `mask`, a plane of the image's size, isn't 0: the median of the (2 radius + 1)^2 values around the
/// pixel. Pixels whose window doesn't lie wholly inside the image keep their value.
void maskedMedian(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                  Plane<const uint8_t> mask, int radius);

/// The same with a mask of half the image's size, rounded up, whose pixels stand for 2 x 2 image pixels. With
/// an odd radius, one column more keeps its value on the left, and on the right if the width is even.
///
/// With a pool, the mask value m also weighs the median:
///
///     dst = ((255 - m) dst + m median + 128) >> 8
///
/// so a full mask gives the median up to 128, and one less above. Without a pool, dst = median wherever m
/// isn't 0.
void maskedMedianHalfRes(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                         Plane<const uint8_t> mask, int radius);

/// The standard deviations of the weights of maskedJointBilateral.
struct JointBilateralSigmas {
    float spatial = 24;  ///< pixels
    float luma = 16;     ///< levels
    float chroma = 8;    ///< levels, of the sum of both channels' differences
};

/// Re-estimates values so that their edges fall onto those of a colour image. Where `mask` isn't 0 and
/// src > threshold, dst = the weighted median of `src` over every second row and column of a window of
/// `window` pixels each way. A sample d pixels away, whose luma differs by l and whose two chroma values
/// differ by c in sum, weighs
///
///     exp(-d^2 / (2 spatial^2)) exp(-l^2 / (2 luma^2)) exp(-c^2 / (2 chroma^2))
///
/// If all weights vanish, dst = 0. A pixel whose window doesn't lie wholly inside keeps its value. `luma` and
/// `mask` have the size of `src`; `chroma` holds as many pairs of bytes. Fails without memory only, before
/// anything is written.
Status maskedJointBilateral(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<const uint8_t> luma,
                            Plane<const uint8_t> chroma, Plane<const uint8_t> mask, Plane<uint8_t> dst,
                            int window, int threshold, const JointBilateralSigmas& sigmas);

}  // namespace tov
