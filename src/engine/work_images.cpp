/*
 * Brings the request's frames to the working size and leaves them, turned, in the context. The
 * main frame becomes luma, V, U chroma and BGR, turned by the image degree. The pair to match
 * comes from a rectifier when there is a calibration, else from the scaled frames after tone
 * matching, and is turned by matchingDegree instead. The first failing step ends the work, and
 * what was stored before it stays in the context.
 */
#include "engine/work_images.h"

#include <cmath>

#include "engine/rectify/rectify_pair.h"
#include "imgproc/image/layout.h"
#include "mat/colour.h"
#include "mat/resize.h"
#include "mat/rotate.h"
#include "mat/scale.h"
#include "mat/tone.h"

namespace tov {
namespace {

template <class T>
bool isTimes(int factor, Plane<const T> src, Plane<T> dst) {
    // Both sides have to be exact multiples: 4000 x 3000 is 4 times 1000 x 750 but not 4 times
    // 1000 x 752, which goes to the general area resize.
    return src.width == factor * dst.width && src.height == factor * dst.height;
}

Status scaleLuma(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& image, MatSize size, ImageMat& out) {
    const Plane<const uint8_t> src = lumaPlane(image);
    if (!src || src.pitch < src.width) return Status::invalid;
    if (!matTryCreate(out, size.height, size.width, kU8)) return Status::noMemory;
    if (!isTimes(4, src, out.plane())) return resizeArea8(pool, src, out.plane());
    downscale4xAverage(pool, src, out.plane());
    return Status::ok;
}

/// One V, U pair for every pixel of the working size, whatever the frame's order.
Status scaleChroma(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& image, MatSize size, ImageMat& out) {
    const Plane<const ChromaPair> src = chromaPlane(image);
    // Pitch counts bytes but width counts pairs, so a row takes at least two bytes for each.
    if (!src || src.pitch < 2 * src.width) return Status::invalid;
    if (!matTryCreate(out, size.height, size.width, kU8C2)) return Status::noMemory;
    const auto dst = out.plane<ChromaPair>();
    if (isTimes(4, src, dst))
        downscale4xChroma(pool, src, dst);
    else if (isTimes(2, src, dst))
        downscale2xChroma(pool, src, dst);
    else
        TOV_TRY(resizeAreaC2(pool, src, dst));
    // Swapped in place after the scaling, when just the working size is left to go through.
    if (image.format == TOV_NV12) swapChromaPairs(pool, dst);
    return Status::ok;
}

/// Gives `to` the turned image; one that isn't turned is shared.
Status turn(QcvParallelPool* pool, int degree, const ImageMat& image, ImageMat& to) {
    if (degree != 0) return rotateMat(pool, degree, image, to);
    to = image;
    return Status::ok;
}

Status zvkRotateMainTriple(TovZvkContext& c, int degree, const ImageMat& luma, const ImageMat& chroma,
                           const ImageMat& colour) {
    TOV_TRY(turn(c.bandPool, degree, luma, c.mainLumaPlane));
    TOV_TRY(turn(c.bandPool, degree, chroma, c.mainChromaPlane));
    return turn(c.bandPool, degree, colour, c.mainColorImage);
}

Status zvkRotateAuxTriple(TovZvkContext& c, int degree, const RectifiedPair& pair) {
    TOV_TRY(turn(c.bandPool, degree, pair.mainLuma, c.rectifiedMainLuma));
    TOV_TRY(turn(c.bandPool, degree, pair.mainChroma, c.rectifiedMainChroma));
    return turn(c.bandPool, degree, pair.auxLuma, c.rectifiedAuxLuma);
}

}  // namespace

int matchingDegree(const TovZvkContext& c) {
    if (!c.calibration) return 0;
    // A camera to the right sees everything further left.
    const float x = (*c.calibration)[kTranslationX], y = (*c.calibration)[kTranslationY];
    // The axis comes from the rectification if the maps allow any angle, else from the larger part
    // of the translation, a tie going to the rows. By translation, (-10, 2) gives 0, (10, 2) gives
    // 180, (1, -8) gives 270 and (1, 8) gives 90.
    const bool alongRows =
        c.maps.anyAngle() ? c.maps.rectifiedRotation % 180 == 0 : std::fabs(x) >= std::fabs(y);
    if (alongRows) return x <= 0 ? 0 : 180;
    return y <= 0 ? 270 : 90;
}

Status zvkPrepareRectifyInput(TovZvkContext& c, int imageDegree) {
    QcvParallelPool* const pool = c.bandPool;
    const MatSize work{c.workWidth, c.workHeight};

    ImageMat luma, chroma, colour;
    TOV_TRY(scaleLuma(pool, *c.requestMainImage, work, luma));
    TOV_TRY(scaleChroma(pool, *c.requestMainImage, work, chroma));
    if (!matTryCreate(colour, work.height, work.width, kU8C3)) return Status::noMemory;
    convertYuvToBgr(pool, luma.plane(), chroma.plane<ChromaPair>(), colour.plane<Bgr>());
    TOV_TRY(zvkRotateMainTriple(c, imageDegree, luma, chroma, colour));

    RectifiedPair pair;
    if (c.calibration) {
        TOV_TRY((c.maps.anyAngle() ? rectifyImagePairDiagonal : rectifyImagePair)(c, pair, true));
    } else {
        TOV_TRY(scaleLuma(pool, *c.requestAuxImage, work, pair.auxLuma));
        toneMatchLut(pool, luma, pair.auxLuma);
        // Copies: the pair is going to be corrected.
        TOV_TRY(matCopyTo(luma, pair.mainLuma));
        // With an image degree of 0 the context's main planes share their pixels with luma and
        // chroma, so a pair without copies would carry its corrections into them.
        TOV_TRY(matCopyTo(chroma, pair.mainChroma));
    }
    const int degree = matchingDegree(c);
    TOV_TRY(zvkRotateAuxTriple(c, degree, pair));
    // The branch without a calibration sets no masks; the context's masks are then left as they
    // are.
    if (pair.mainMask.empty()) return Status::ok;
    TOV_TRY(turn(pool, degree, pair.mainMask, c.rectifiedMainMask));
    return turn(pool, degree, pair.auxMask, c.rectifiedAuxMask);
}

void releaseWorkImages(TovZvkContext& c) {
    for (ImageMat* const m :
         {&c.mainColorImage, &c.mainLumaPlane, &c.mainChromaPlane, &c.rectifiedMainLuma,
          &c.rectifiedMainChroma, &c.rectifiedAuxLuma, &c.rectifiedMainMask, &c.rectifiedAuxMask})
        matRelease(*m);
}

}  // namespace tov
