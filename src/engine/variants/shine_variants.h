// Other ways to find the points of light, for hosts that trade precision for time. As detectShineSpots of
// engine/refocus/shine.h, except as said.
#pragma once

#include "engine/refocus/shine.h"

namespace tov {

/// Lowers loose shine first, and takes large lights out of what is left.
Status detectShineSpotsAlt(const ShineInput& input, Plane<uint8_t> shine, Plane<uint8_t> marks);
/// Looks at half the size and doubles the result.
Status detectShineSpotsHalf(const ShineInput& input, Plane<uint8_t> shine, Plane<uint8_t> marks);
/// Brings the picture to the size of `shine` first, whatever that is.
Status detectShineSpotsScaled(const ShineInput& input, Plane<uint8_t> shine, Plane<uint8_t> marks);

/// Lowers shine to 4 that isn't part of a small compact light.
Status capLooseShine(QcvParallelPool* pool, Plane<uint8_t> shine);

/// The picture by 2 or 4 in both directions, with lights a little larger than they are: a single bright pixel
/// would be lost in the mean. The planes have the reduced size, rounded down, and half of that.
void reduceShinePlanes(const ShineInput& input, int factor, Plane<uint8_t> scratch, Plane<uint8_t> luma,
                       Plane<ChromaPair> chroma);

}  // namespace tov
