// Shows a mask on the picture that it belongs to, for developers: what is set shines, the rest is dimmed.
// Masks have the size of the luma; weaker ones shine less.
#pragma once

#include "base/plane.h"

namespace tov {

/// Halves the picture and adds half of the mask.
void overlayMaskLuma(Plane<uint8_t> luma, Plane<const uint8_t> mask);
/// Blends to white; `chroma` is that of a 4:2:0 image.
void overlayMaskLumaChroma(Plane<uint8_t> luma, Plane<ChromaPair> chroma, Plane<const uint8_t> mask);
/// Blends to white over a picture that is hardly dimmed.
void overlayMaskDim(Plane<uint8_t> luma, Plane<const uint8_t> mask);

}  // namespace tov
