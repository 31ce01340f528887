// Camera frames to blue-green-red, and that to gray, in 14-bit fixed point. A colour image is a plane with
// three elements per pixel; chroma planes have V before U.
#pragma once

#include "base/numeric.h"
#include "base/plane.h"
#include "tovalin/parallel.h"

namespace tov {

inline void yuvToRgbPixel(uint8_t y, uint8_t u, uint8_t v, uint8_t* blue, uint8_t* green, uint8_t* red) {
    const int luma = (y << 14) + (1 << 13);
    const int cb = u - 128, cr = v - 128;
    *blue = clampU8((luma + 29049 * cb) >> 14);
    *green = clampU8((luma - 5636 * cb - 11698 * cr) >> 14);
    *red = clampU8((luma + 22987 * cr) >> 14);
}

/// From chroma of half width and height. Where an odd luma width leaves the last V without its U, the U of
/// the pair before serves.
void yuv420ToBgrMT(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<const uint8_t> chroma,
                   Plane<uint8_t> bgr);

/// From chroma of full width and height: two elements per pixel.
void colourConvertMT(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<const uint8_t> chroma,
                     Plane<uint8_t> bgr);

/// gray = (1868 B + 9617 G + 4899 R + 8192) >> 14
void rgbToGrayMT(QcvParallelPool* pool, Plane<const uint8_t> bgr, Plane<uint8_t> gray);

}  // namespace tov
