// Colour and gray images of any size for the matcher. No stage calls them: the pipeline's frames have even
// sides, for which mat/colour.h is quicker, and come with their luma.
#pragma once

#include "mat/colour.h"

namespace tov {

/// The matcher's names for what serves it as it is: one pixel, and chroma of the luma's size.
inline constexpr auto& yuvToRgbPixel = yuvPixelToBgr;
inline constexpr auto& colourConvertMT = convertYuvToBgr;

/// Colour from 4:2:0, edges included. `chroma` holds V, U, V, U...; its rows may end with the V of an odd
/// last column, which then shares the U of the pair before. Without a chroma row of its own, an odd last row
/// takes the one above.
void yuv420ToBgrMT(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<const uint8_t> chroma,
                   Plane<Bgr> dst);

/// The luma of every pixel.
void rgbToGrayMT(QcvParallelPool* pool, Plane<const Bgr> src, Plane<uint8_t> gray);

}  // namespace tov
