// Brings a rendered picture to the size that the caller wants.
#include "engine/context/context.h"
#include "engine/refocus.h"
#include "imgproc/image/layout.h"
#include "imgproc/resize/bicubic_2x.h"
#include "mat/resize.h"
#include "mat/scale.h"

namespace tov {

// Luma is always scaled bicubically, while the interleaved chroma takes a cheaper path. The
// formats must match because the chroma pairs are carried over without swapping their order.
Status resizePicture(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& from,
                     const __tag_PXFR_OFFSCREEN& to) {
    if (!isNv12OrNv21(from) || to.format != from.format) return Status::unsupported;
    Plane<uint8_t> source[4], result[4];
    TOV_TRY(planesOf(from, source));
    TOV_TRY(planesOf(to, result));
    TOV_TRY(resizeBicubic(pool, source[0], result[0]));
    const auto fromPairs = source[1].as<ChromaPair>(), toPairs = result[1].as<ChromaPair>();
    // Both sides must be exactly doubled: 640 x 480 to 1280 x 960 comes here, while 1280 x 720
    // goes to the bilinear path.
    if (to.width == 2 * from.width && to.height == 2 * from.height) {
        upscale2xCopy(pool, fromPairs, toPairs);
        return Status::ok;
    }
    return resizeBilinear(pool, fromPairs, toPairs);
}

}  // namespace tov

int32_t TOVZVK_ImageResizeCubic2X(TovZvkContext* context, const __tag_PXFR_OFFSCREEN* source,
                                  __tag_PXFR_OFFSCREEN* destination) {
    // Sizes other than double are accepted too; the check covers only null pointers.
    if (!context || !source || !destination) return TOV_INVALID;
    return code(tov::resizePicture(context->bandPool, *source, *destination));
}
