// The few conversions with full-range BT.601 in floating point. The last pixels of a row are rounded a little
// differently from its body, and pictures of every width have to keep their bytes.
#pragma once

#include <cstring>

#include "imgproc/color/layouts.h"

namespace tov {

/// Pixels of four bytes, read as whole words: vectors take those apart faster than bytes.
struct PackedPixels {
    const uint8_t* first;
    int redShift, blueShift;

    uint32_t at(int x) const {
        uint32_t word;
        std::memcpy(&word, first + 4 * x, 4);
        return word;
    }
    // As signed numbers, which vectors turn into floats.
    int red(uint32_t word) const { return static_cast<int>(word >> redShift & 255); }
    int green(uint32_t word) const { return static_cast<int>(word >> 8 & 255); }
    int blue(uint32_t word) const { return static_cast<int>(word >> blueShift & 255); }
};

/// Y of a piece, and with `chroma` U and V of every other pixel. The row's body ends `body` pixels after the
/// piece's start.
void toYuvExact(PackedPixels pixels, int count, int body, bool chroma, Piece& yuv);

/// Back again.
void toColorExact(const Piece& yuv, int count, int body, Piece& rgb);

}  // namespace tov
