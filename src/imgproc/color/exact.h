// The few conversions with full-range BT.601 in floating point. The last pixels of a row are rounded a little
// differently from its body, and pictures of every width have to keep their bytes.
#pragma once

#include "imgproc/color/layouts.h"

namespace tov {

/// Y of a piece, and with `chroma` U and V of every other pixel. The row's body ends `body` pixels after the
/// piece's start.
void toYuvExact(const Piece& rgb, int count, int body, bool chroma, Piece& yuv);

/// Back again.
void toColorExact(const Piece& yuv, int count, int body, Piece& rgb);

}  // namespace tov
