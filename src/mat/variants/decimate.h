// Halves planes by dropping every second row and column: for labels and codes, whose mean would mean nothing.
// Images and depths go through mat/scale.h.
#pragma once

#include "base/plane.h"

namespace tov {

/// dst(x, y) = src(2 x, 2 y). `dst` has at most the rounded-up half of the source's size.
void decimate2x8(Plane<const uint8_t> src, Plane<uint8_t> dst);
void decimate2x16(Plane<const uint16_t> src, Plane<uint16_t> dst);

}  // namespace tov
