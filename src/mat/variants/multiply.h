// The product of two matrices of any size. 3 x 3 transforms are a Mat3, see base/mat3.h.
#pragma once

#include "mat/image_mat.h"

namespace tov {

/// dst = a b for matrices of one channel and one depth, `a` as wide as `b` is high. Sums have the depth of
/// the elements; integers wrap. `dst` takes the size it needs and shares no pixels with `a` or `b`.
Status matMultiply(const ImageMat& a, const ImageMat& b, ImageMat& dst);

}  // namespace tov
