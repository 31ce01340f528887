// Brings a rendered picture to the size that the caller wants.
#include "engine/context/context.h"
#include "engine/mat/resize.h"
#include "engine/mat/scale.h"
#include "imgproc/image/layout.h"
#include "imgproc/resize/bicubic_2x.h"

namespace tov {
namespace {

bool hasPixels(const __tag_PXFR_OFFSCREEN* image) {
    return image && image->planes[0] && image->planes[1] && image->width > 0 && image->height > 0;
}

Status resize(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& from, const __tag_PXFR_OFFSCREEN& to) {
    Plane<uint8_t> source[4], result[4];
    TOV_TRY(planesOf(from, source));
    TOV_TRY(planesOf(to, result));
    TOV_TRY(resizeBicubic(pool, source[0], result[0]));
    const auto fromPairs = source[1].as<ChromaPair>(), toPairs = result[1].as<ChromaPair>();
    if (to.width == 2 * from.width && to.height == 2 * from.height) {
        upscale2xCopy(pool, fromPairs, toPairs);
        return Status::ok;
    }
    return resizeBilinear(pool, fromPairs, toPairs);
}

}  // namespace
}  // namespace tov

int32_t TOVZVK_ImageResizeCubic2X(TovZvkContext* context, const __tag_PXFR_OFFSCREEN* source,
                                  __tag_PXFR_OFFSCREEN* destination) {
    if (!context || !tov::hasPixels(source) || !tov::hasPixels(destination)) return TOV_INVALID;
    const bool semiPlanar = source->format == TOV_NV12 || source->format == TOV_NV21;
    if (!semiPlanar || destination->format != source->format) return TOV_UNSUPPORTED;
    return tov::code(tov::resize(context->bandPool, *source, *destination));
}
