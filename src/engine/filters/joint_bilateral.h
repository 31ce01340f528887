// Moves the edges of a map onto those of a colour image.
#pragma once

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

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
