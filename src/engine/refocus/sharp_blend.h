// The last step of a layer: blends the sharp picture over the blurred one by a weight map.
#pragma once

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

/// The source and the destination, which comes blurred; of one size.
struct LayerImages {
    Plane<const uint8_t> sharpLuma;
    Plane<const ChromaPair> sharpChroma;
    Plane<uint8_t> luma;
    Plane<ChromaPair> chroma;
};

/// By a smaller weight, which is enlarged and takes the median of its surroundings where `jumps` isn't 0.
/// Both have any size.
Status blendSharp(QcvParallelPool* pool, Plane<const uint8_t> weight, Plane<const uint8_t> jumps,
                  const LayerImages& images);

// Its steps for a weight of the images' size, with `scratch` as large.

/// Replaces pixels by the median around them where `jumps` isn't 0. Good for any image.
Status smoothJumps(QcvParallelPool* pool, Plane<const uint8_t> jumps, Plane<uint8_t> image, int radius,
                   Plane<uint8_t> scratch);
/// Smooths the weight and blends by it.
Status blendSmoothed(QcvParallelPool* pool, Plane<const uint8_t> weight, Plane<uint8_t> scratch,
                     const LayerImages& images);

}  // namespace tov
