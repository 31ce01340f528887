// Blends the colours of a look into an image with half-size chroma.
#pragma once

#include "api/portrait_light/looks.h"
#include "base/plane.h"
#include "tovalin/parallel.h"

namespace tov {

inline constexpr char kOtherPicture[] = "pictures are TOV_NV12 or TOV_NV21";

/// An NV21 image, or NV12 with `uFirst`.
struct YuvImage {
    Plane<uint8_t> luma;
    Plane<ChromaPair> chroma;
    bool uFirst = false;
};

/// `mask` has one weight for each 2 x 2 block, multiplied by `intensity` (0 to 1).
void gradeStill(QcvParallelPool* pool, const YuvImage& image, Plane<const uint8_t> mask, float intensity,
                const LookTable& look);

/// Looks up the upper two pixels of each block only; the lower two follow them.
void gradeVideo(QcvParallelPool* pool, const YuvImage& image, Plane<const uint8_t> mask, float intensity,
                const LookTable& look);

}  // namespace tov
