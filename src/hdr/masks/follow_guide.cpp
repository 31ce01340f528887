/*
 * Runs the guided filter with `mask` as both input and result, overwriting it.
 */
#include "hdr/masks/follow_guide.h"

#include "hdr/frames/guided_lines.h"

namespace tov {

Status hdrFollowGuide(QcvParallelPool* pool, const ImageMat& guide, ImageMat& mask, int radius, float eps) {
    return GuidedFilter1D_HH(pool, guide, mask, {radius, eps}, mask);
}

}  // namespace tov
