// Room around an image for windows that reach over its edge.
#pragma once

#include "base/plane.h"

namespace tov {

/// Copies `src` to (left, top) of the larger `dst` and mirrors it about its outermost rows and columns, which
/// aren't repeated: d c b | a b c d | c b a.
void copyWithReflectBorder8(Plane<const uint8_t> src, Plane<uint8_t> dst, int left, int top);

}  // namespace tov
