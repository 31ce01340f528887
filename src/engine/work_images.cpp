#include "engine/work_images.h"

#include "engine/mat/colour.h"
#include "engine/mat/resize.h"
#include "engine/mat/rotate.h"
#include "engine/mat/scale.h"
#include "engine/mat/tone.h"
#include "engine/rectify/rectify_pair.h"

namespace tov {
namespace {

template <class T>
bool isTimes(int factor, Plane<const T> src, Plane<T> dst) {
    return src.width == factor * dst.width && src.height == factor * dst.height;
}

Status scaleLuma(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& image, MatSize size, ImageMat& out) {
    const Plane<const uint8_t> src{image.planes[0], image.width, image.height, image.pitches[0]};
    if (!src || src.pitch < src.width) return Status::invalid;
    if (!matTryCreate(out, size.height, size.width, kU8)) return Status::noMemory;
    if (!isTimes(4, src, out.plane())) return resizeArea8(pool, src, out.plane());
    downscale4xAverage(pool, src, out.plane());
    return Status::ok;
}

/// One V, U pair for every pixel of the working size, whatever the frame's order.
Status scaleChroma(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& image, MatSize size, ImageMat& out) {
    const Plane<const ChromaPair> src{reinterpret_cast<const ChromaPair*>(image.planes[1]), image.width / 2,
                                      image.height / 2, image.pitches[1]};
    if (!src || src.pitch < 2 * src.width) return Status::invalid;
    if (!matTryCreate(out, size.height, size.width, kU8C2)) return Status::noMemory;
    const auto dst = out.plane<ChromaPair>();
    if (isTimes(4, src, dst))
        downscale4xChroma(pool, src, dst);
    else if (isTimes(2, src, dst))
        downscale2xChroma(pool, src, dst);
    else
        TOV_TRY(resizeAreaC2(pool, src, dst));
    if (image.format == TOV_NV12) swapChromaPairs(pool, dst);
    return Status::ok;
}

}  // namespace

Status prepareWorkImages(TovZvkContext& c, int degree) {
    QcvParallelPool* const pool = c.bandPool;
    const MatSize work{c.workWidth, c.workHeight};
    const auto turn = [&](const ImageMat& src, ImageMat& dst) { return rotateMat(pool, degree, src, dst); };

    ImageMat luma, chroma, colour;
    TOV_TRY(scaleLuma(pool, *c.requestMainImage, work, luma));
    TOV_TRY(scaleChroma(pool, *c.requestMainImage, work, chroma));
    if (!matTryCreate(colour, work.height, work.width, kU8C3)) return Status::noMemory;
    convertYuvToBgr(pool, luma.plane(), chroma.plane<ChromaPair>(), colour.plane<Bgr>());
    TOV_TRY(turn(luma, c.mainLumaPlane));
    TOV_TRY(turn(chroma, c.mainChromaPlane));
    TOV_TRY(turn(colour, c.mainColorImage));

    if (c.calibration) {
        RectifiedPair pair;
        TOV_TRY(rectifyImagePair(c, pair));
        TOV_TRY(turn(pair.mainLuma, c.rectifiedMainLuma));
        TOV_TRY(turn(pair.mainChroma, c.rectifiedMainChroma));
        return turn(pair.auxLuma, c.rectifiedAuxLuma);
    }
    ImageMat aux;
    TOV_TRY(scaleLuma(pool, *c.requestAuxImage, work, aux));
    toneMatchLut(luma, aux);
    return turn(aux, c.auxLumaPlane);
}

}  // namespace tov
