// Brings a rendered picture to the size that the caller wants.
#include "engine/context/context.h"
#include "engine/mat/resize.h"
#include "engine/mat/scale.h"
#include "imgproc/resize/bicubic_2x.h"

namespace tov {
namespace {

bool hasPixels(const __tag_PXFR_OFFSCREEN* image) {
    return image && image->planes[0] && image->planes[1] && image->width > 0 && image->height > 0;
}

Plane<uint8_t> luma(const __tag_PXFR_OFFSCREEN& image) {
    return {image.planes[0], image.width, image.height, image.pitches[0]};
}

/// A pitch of 0 means rows without gaps.
Plane<ChromaPair> chroma(const __tag_PXFR_OFFSCREEN& image) {
    const int pairs = image.width / 2;
    return {reinterpret_cast<ChromaPair*>(image.planes[1]), pairs, image.height / 2,
            image.pitches[1] ? image.pitches[1] : 2 * pairs};
}

Status resize(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& from, const __tag_PXFR_OFFSCREEN& to) {
    const Plane<ChromaPair> fromPairs = chroma(from), toPairs = chroma(to);
    if (fromPairs.pitch < 2 * fromPairs.width || toPairs.pitch < 2 * toPairs.width) return Status::invalid;
    TOV_TRY(resizeBicubic(pool, luma(from), luma(to)));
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
