// Maps of a frame that hardly change with its exposure, by which the search for a shift compares frames: one
// bit a sample for "above the median", or one byte a sample for the signs of both gradients.
#pragma once

#include <cstdint>

#include "base/status.h"
#include "hdr/motion/scratch.h"

namespace tov {

/// One level of the search, sampled from a plane: every 2^shift-th pixel of every 2^shift-th row.
struct LevelShape {
    int shift, pitch, width, height;  ///< pitch in bytes, sides in samples
    int pitch3;      ///< instead of `pitch` with three bytes a pixel, which are never skipped
    int pixelBytes;  ///< 1 to 3; luma is the first of two bytes and the middle one of three
};

/// Where the samples lie.
struct LevelSamples {
    LevelSamples(const uint8_t* plane, const LevelShape& level);
    const uint8_t* row(int y) const { return first + y * rowStep; }

    const uint8_t* first;
    ptrdiff_t rowStep;
    int step;
};

/// A map has rows of `stride` bytes. Kind 0 covers the level. Kinds 1 to 3 have half to an eighth of its
/// sides and gather the centres of its 4 x 4 tiles, as 4 x 4 windows.
struct MapShape {
    int width, height, stride, kind;
};

/// Bit x % 8 of byte x / 8 is set where the sample is above the threshold.
Status markAbove(const uint8_t* plane, const LevelShape& level, int threshold, uint8_t* map,
                 const MapShape& shape, Scratch& scratch);

/// Bit 0: clearly brighter above than below; bit 1: clearly brighter on the left than on the right.
Status markGradients(const uint8_t* plane, const LevelShape& level, uint8_t* map, const MapShape& shape);

}  // namespace tov
