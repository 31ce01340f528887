// A lift of an image's tones that is the stronger the darker the image is: for previews of dark frames.
#pragma once

#include "base/plane.h"

namespace tov {

/// Mixes each value c with its lifted tone s, by k = the image's mean brightness, at least 2:
///     s = 160 - (160 - (c d >> 8)) (160 - c) / 160,  d = 255 - the pixel's largest value
///     out = (k c + (256 - k) s) >> 8
/// 0, 160 and full white stay. `dst` may be `src`.
void meanAdaptiveBrighten(Plane<const Bgr> src, Plane<Bgr> dst);

}  // namespace tov
