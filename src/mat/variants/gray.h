// A colour image's luma alone. With chroma beside it: convertBgrToYuvFullChroma in mat/colour.h.
#pragma once

#include "base/plane.h"
#include "tovalin/parallel.h"

namespace tov {

/// lumaOf (mat/colour.h) of every pixel.
void convertBgrToGray(QcvParallelPool* pool, Plane<const Bgr> src, Plane<uint8_t> dst);

}  // namespace tov
