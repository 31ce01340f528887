// Stretches a fused picture over all levels: black and white points from its own histogram, a gamma that
// brings the middle of its brightness to the middle, and an S of contrast.
#pragma once

#include <cstdint>

#include "base/plane.h"
#include "tovalin/parallel.h"

namespace tov {

struct AdaptiveTone {
    int shadow = 0, midtone = 0, highlight = 0, contrast = 0;  ///< 0 to 100
    /// If given, the gamma brings the mean of the pixels under the mask to that of `masked` instead.
    Plane<const uint8_t> mask{}, masked{};
};

/// From levels with four more bits, which may overshoot, to 0 to 4095.
void adaptTone(QcvParallelPool* pool, Plane<const int16_t> fused, const AdaptiveTone& tone,
               Plane<uint16_t> out);

}  // namespace tov
