// Softens a mask so that its boundary follows the picture.
#pragma once

#include "mat/image_mat.h"
#include "tovalin/parallel.h"

namespace tov {

/// Guided filter of `mask`, in place, along the edges of `guide`; both kU8 of one size. `eps` is in squared
/// levels: what varies less in the guide isn't an edge.
Status hdrFollowGuide(QcvParallelPool* pool, const ImageMat& guide, ImageMat& mask, int radius, float eps);

}  // namespace tov
