#include "hdr/masks/follow_guide.h"

#include "engine/filters/guided_filter.h"
#include "engine/mat/image_desc.h"

namespace tov {

Status hdrFollowGuide(QcvParallelPool* pool, const ImageMat& guide, ImageMat& mask, int radius, float eps) {
    GuidedFilterHandle filter;
    TOV_TRY(guidedFilterInit(filter, pool, matAsGrayImage(guide), {.radius = radius, .eps = eps}));
    return guidedFilterProcess(filter, pool, matAsGrayImage(mask), matAsGrayImage(mask));
}

}  // namespace tov
