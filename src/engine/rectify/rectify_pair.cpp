/*
 * Resamples the request's two frames into a rectified pair and then matches the tone of the two
 * lumas. The first two functions use the stored maps directly and give the images their sizes; the
 * two correcting ones start again from the request's frames, fold a homography and a quarter turn
 * into the maps, and write into images that already exist. Each has a variant for any angle, which
 * works with masks and the row spans found in them. Frames, maps and modes are checked before the
 * images are resampled.
 */
#include "engine/rectify/rectify_pair.h"

#include <algorithm>

#include "engine/rectify/bordered_warp.h"
#include "engine/rectify/remap_pair.h"
#include "engine/rectify/warp_map.h"
#include "mat/colour.h"
#include "mat/image_desc.h"
#include "mat/smooth.h"
#include "mat/tone.h"

namespace tov {
namespace {

/// Whether a frame's planes can be read as it describes them.
bool readable(const __tag_PXFR_OFFSCREEN* image, bool withChroma) {
    // NV21 stands for both chroma orders here because the planes are only tested, not read. Two
    // pixels a side are the least that leave a chroma sample at half size.
    Plane<uint8_t> planes[4];  // in either order of chroma
    return image && image->width >= 2 && image->height >= 2 &&
           planesAs(withChroma ? TOV_NV21 : TOV_GRAY8, *image, planes) == Status::ok;
}

/// The caller's luma, or a smoothed copy of it.
Status smoothedLuma(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& image, int size, ImageMat& copy,
                    Plane<const uint8_t>& luma) {
    // Sizes other than 1, 2 and 3 mean no smoothing, and `luma` then views the caller's frame
    // without a copy. Otherwise it views `copy`, which has to live, unchanged, as long as `luma`
    // is read.
    luma = lumaPlane(image);
    if (size < 1 || size > 3) return Status::ok;
    if (!matTryCreate(copy, image.height, image.width, kU8)) return Status::noMemory;
    constexpr Status (*blurs[])(QcvParallelPool*, Plane<const uint8_t>, Plane<uint8_t>) = {blur3Tap, blur5Tap,
                                                                                           blur7Tap};
    // Size 1 selects the blur with 3 taps, 2 the one with 5 and 3 the one with 7.
    const Status status = blurs[size - 1](pool, luma, copy.plane());
    luma = copy.plane();
    return status;
}

/// The part of each row of a mask that isn't 0, which becomes solid between its ends. Without a mask, all is
/// valid.
Status findSpans(QcvParallelPool* pool, ImageMat& mask, Buf<RowSpan>& spans) {
    if (mask.empty()) return Status::ok;
    spans = Buf<RowSpan>::alloc(mask.rows);
    if (!spans) return Status::noMemory;
    // The mask is both input and output, so it is changed in place; whoever needs the original has
    // to pass a copy.
    fillRegionRows(pool, mask.plane(), spans.data(), mask.plane());
    return Status::ok;
}

// Moves a mask by the same homography as its picture. No mask is no error.
Status moveMask(QcvParallelPool* pool, const Mat3& correction, ImageMat& mask) {
    if (mask.empty()) return Status::ok;
    // The warp refuses to work in place, so it reads from a copy.
    ImageMat before;
    TOV_TRY(matCopyTo(mask, before));
    // The warp leaves pixels alone that nothing reaches. Without clearing, the old mask would show
    // through there and mark them as valid.
    matSetTo(mask, {});
    return warpGrayPlane(pool, before.plane(), mask.plane(), correction, {kBorderConstant, 0});
}

/// One camera's map with a correction folded in.
class CorrectedMap {
  public:
    /// For a frame of the size of `like`; `stored` stays where it is. The mask of its valid part moves with
    /// the correction.
    Status make(QcvParallelPool* pool, const FrameMap& stored, const Mat3& correction, int degree,
                const ImageMat& like, ImageMat& mask) {
        // The mask moves first, since the spans are found in the moved mask and the new map is
        // then made for those spans.
        TOV_TRY(moveMask(pool, correction, mask));
        TOV_TRY(findSpans(pool, mask, spans_));
        const MatSize size{like.cols, like.rows};
        // A correction equal to the default one, no turn and equal sizes leave nothing to fold in.
        // The map then views `stored`, whose buffers have to outlive this object; only the spans
        // are its own.
        if (correction == Mat3{} && degree == 0 && stored.x.width == size.width &&
            stored.x.height == size.height) {
            map_ = {stored.x, stored.y, spans_.data()};  // making another takes longer than using it
            return Status::ok;
        }
        x_ = Buf<float>::alloc(like.total());
        y_ = Buf<float>::alloc(like.total());
        if (!x_ || !y_) return Status::noMemory;
        map_ = frameMap(x_, y_, size, spans_.data());
        // In the order of degree / 90, so 270 takes the last entry. The degree has to be a
        // multiple of 90 from 0 to 270, which the public functions check with isQuarterTurn.
        constexpr decltype(&warpMapByHomographyMT) kTurned[] = {
            warpMapByHomographyMT, warpMapByHomography90MT, warpMapByHomography180MT,
            warpMapByHomography270MT};
        // Maps lead from a result pixel back to its source, so the correction is applied inverted.
        kTurned[degree / 90](pool, inverse(correction), stored, {size.width, size.height, spans_.data()},
                             x_.plane(size.width, size.height), y_.plane(size.width, size.height));
        return Status::ok;
    }
    // A view into this object's buffers or the stored map, good only while they live.
    const FrameMap& pair() const { return map_; }

  private:
    Buf<float> x_, y_;
    Buf<RowSpan> spans_;
    // Views x_ and y_, or the stored map when that is used unchanged; its spans come from spans_
    // either way.
    FrameMap map_;
};

/// Maps that only bring a frame to the size of `like`.
Status makeScalingMap(const __tag_PXFR_OFFSCREEN& frame, const ImageMat& like, Buf<float>& mapX,
                      Buf<float>& mapY, MatSize& size) {
    mapX = Buf<float>::alloc(like.total());
    mapY = Buf<float>::alloc(like.total());
    if (!mapX || !mapY) return Status::noMemory;
    size = {like.cols, like.rows};
    // Frame pixels per result pixel: 4000 columns for 1000 give 4.
    const float toFrameX = static_cast<float>(frame.width) / static_cast<float>(size.width);
    const float toFrameY = static_cast<float>(frame.height) / static_cast<float>(size.height);
    const Plane<float> x = mapX.plane(size.width, size.height), y = mapY.plane(size.width, size.height);
    for (int row = 0; row < size.height; ++row)
        for (int column = 0; column < size.width; ++column) {
            // The halves align pixel centres rather than corners. At a ratio of 4, column 0 reads
            // position 1.5, the middle of source pixels 0 to 3.
            x.at(column, row) = (static_cast<float>(column) + 0.5f) * toFrameX - 0.5f;
            y.at(column, row) = (static_cast<float>(row) + 0.5f) * toFrameY - 0.5f;
        }
    return Status::ok;
}

/// A copy of a map's mask, which stays as it is.
Status copyMask(const Buf<uint8_t>& from, MatSize size, ImageMat& to) {
    // Releasing first makes an absent mask end as an empty one instead of leaving that of an
    // earlier call.
    matRelease(to);
    if (!from) return Status::ok;
    if (!matTryCreate(to, size.height, size.width, kU8)) return Status::noMemory;
    std::copy(from.begin(), from.end(), to.data);
    return Status::ok;
}

/// Whether an image comes with a mask of its size.
bool hasMask(const ImageMat& image, const ImageMat& mask) {
    return mask.data && mask.cols == image.cols && mask.rows == image.rows;
}

bool hasFullChroma(const RectifiedPair& pair) {
    return pair.mainChroma.rows == pair.mainLuma.rows && pair.mainChroma.cols == pair.mainLuma.cols;
}
// Halves are rounded down: 481 rows of luma go with 240 of chroma.
bool hasHalfChroma(const RectifiedPair& pair) {
    return pair.mainChroma.rows == pair.mainLuma.rows / 2 && pair.mainChroma.cols == pair.mainLuma.cols / 2;
}

// Chroma is demanded of the main frame only, as the auxiliary one is used for its luma alone.
bool hasFrames(const TovZvkContext& c) {
    return readable(c.requestMainImage, true) && readable(c.requestAuxImage, false);
}

/// The request's frames through the maps, whose sizes the images get.
Status remapFrames(const TovZvkContext& c, const FrameMap& mainMap, const FrameMap& auxMap, bool fullChroma,
                   RectifiedPair& out) {
    const __tag_PXFR_OFFSCREEN &main = *c.requestMainImage, &aux = *c.requestAuxImage;
    // Both maps are checked against their frames before the first image is created, so a map that
    // fails leaves the outputs as they were.
    TOV_TRY(checkReach(mainMap, main.width, main.height));
    TOV_TRY(checkReach(auxMap, aux.width, aux.height));
    // A shift of 1 halves the chroma's sides, rounding down; 0 keeps those of the luma.
    const int rows = mainMap.x.height, cols = mainMap.x.width, shift = fullChroma ? 0 : 1;
    if (!matTryCreate(out.mainLuma, rows, cols, kU8) ||
        !matTryCreate(out.mainChroma, rows >> shift, cols >> shift, kU8C2) ||
        !matTryCreate(out.auxLuma, auxMap.x.height, auxMap.x.width, kU8)) {
        return Status::noMemory;
    }
    const auto chroma = out.mainChroma.plane<ChromaPair>();
    const auto remapMain = fullChroma ? remapPairFullChromaMT : remapPair420MT;
    TOV_TRY(remapMain(c.bandPool, lumaPlane(main), out.mainLuma.plane(), chromaPlane(main), chroma, mainMap));
    remapLumaMT(c.bandPool, lumaPlane(aux), out.auxLuma.plane(), auxMap);
    // The result's chroma gets one order whatever the frame's format. Swapping the result rather
    // than the source leaves the caller's frame untouched.
    if (main.format == TOV_NV12) swapChromaPairs(c.bandPool, chroma);
    return Status::ok;
}

/// The same with a correction in the maps, into images that keep their sizes.
Status remapCorrected(const TovZvkContext& c, QcvParallelPool* pool, const RectifyMaps& m,
                      const Mat3 (&corrections)[2], int degree, CorrectedMap (&corrected)[2],
                      RectifiedPair& out) {
    const __tag_PXFR_OFFSCREEN &main = *c.requestMainImage, &aux = *c.requestAuxImage;
    // Both maps are made before any picture is resampled. The masks in `out` have moved by then,
    // even if a later step fails.
    TOV_TRY(corrected[0].make(pool, frameMap(m.mainMapX, m.mainMapY, m.mainMapSize), corrections[0], degree,
                              out.mainLuma, out.mainMask));
    TOV_TRY(corrected[1].make(pool, frameMap(m.auxMapX, m.auxMapY, m.auxCanvasSize), corrections[1], degree,
                              out.auxLuma, out.auxMask));
    const FrameMap mainMap = corrected[0].pair(), auxMap = corrected[1].pair();
    TOV_TRY(checkReach(mainMap, main.width, main.height));
    TOV_TRY(checkReach(auxMap, aux.width, aux.height));

    // Serves both frames in turn. `luma` may view it, so the main frame has to be remapped before
    // the auxiliary one is smoothed into it.
    ImageMat copy;
    Plane<const uint8_t> luma;
    // At any angle, the widest blur isn't on offer.
    const auto blurSize = [&](int size) { return m.anyAngle() && size == 3 ? 0 : size; };
    const auto chroma = out.mainChroma.plane<ChromaPair>();
    const auto remapMain = hasFullChroma(out) ? remapBilinearFullChromaMT : remapBilinear420MT;
    TOV_TRY(smoothedLuma(pool, main, blurSize(c.recPreBlurSizeMain), copy, luma));
    TOV_TRY(remapMain(pool, luma, out.mainLuma.plane(), chromaPlane(main), chroma, mainMap));
    if (main.format == TOV_NV12) swapChromaPairs(pool, chroma);
    TOV_TRY(smoothedLuma(pool, aux, blurSize(c.recPreBlurSizeAux), copy, luma));
    remapBilinearLumaMT(pool, luma, out.auxLuma.plane(), auxMap);
    return Status::ok;
}

// Accepts 0, 90, 180 and 270. Other values, such as -90 or 360, would index outside the table of
// turned warps.
bool isQuarterTurn(int degree) { return degree >= 0 && degree <= 270 && degree % 90 == 0; }

}  // namespace

Status rectifyImagePair(const TovZvkContext& c, RectifiedPair& out, bool fullChroma) {
    const RectifyMaps& m = c.maps;
    if (!c.calibration || !m.mapsReady || m.anyAngle() || !hasFrames(c)) return Status::invalid;
    // Old masks have to go: applyEpipolarCorrection takes a pair without masks only.
    matRelease(out.mainMask);
    matRelease(out.auxMask);
    TOV_TRY(remapFrames(c, frameMap(m.mainMapX, m.mainMapY, m.mainMapSize),
                        frameMap(m.auxMapX, m.auxMapY, m.auxCanvasSize), fullChroma, out));
    // The rectangle is where the main picture lies within the auxiliary canvas, which may be
    // larger. With equal canvases it starts at 0, 0 and covers everything.
    toneMatchMatrices(c.bandPool, out.mainLuma, out.auxLuma,
                      {m.auxCanvasOffset.x, m.auxCanvasOffset.y, m.mainMapSize.width, m.mainMapSize.height});
    return Status::ok;
}

Status rectifyImagePairDiagonal(const TovZvkContext& c, RectifiedPair& out, bool fullChroma) {
    const RectifyMaps& m = c.maps;
    if (!c.calibration || !m.mapsReady || !m.anyAngle() || !hasFrames(c)) return Status::invalid;
    Buf<RowSpan> mainSpans, auxSpans;
    // Copies, because finding the spans fills the masks in place and the context's maps must keep
    // theirs for the next request.
    TOV_TRY(copyMask(m.mainValidMask, m.mainMapSize, out.mainMask));
    TOV_TRY(copyMask(m.auxValidMask, m.auxCanvasSize, out.auxMask));
    TOV_TRY(findSpans(c.bandPool, out.mainMask, mainSpans));
    TOV_TRY(findSpans(c.bandPool, out.auxMask, auxSpans));
    // The maps only point to the spans, which therefore live in this function until the tones are
    // matched.
    TOV_TRY(remapFrames(c, frameMap(m.mainMapX, m.mainMapY, m.mainMapSize, mainSpans.data()),
                        frameMap(m.auxMapX, m.auxMapY, m.auxCanvasSize, auxSpans.data()), fullChroma, out));
    toneMatchApply(out.mainLuma, out.auxLuma, mainSpans.data(), auxSpans.data());
    return Status::ok;
}

Status applyEpipolarCorrection(const TovZvkContext& c, QcvParallelPool* pool, const Mat3& main,
                               const Mat3& aux, int degree, RectifiedPair& out) {
    if (!hasFrames(c)) return Status::invalid;
    // Without calibration, maps that merely scale each frame to its existing image take the place
    // of the stored ones, and the correction is folded into them in the same way.
    RectifyMaps plain;
    if (!c.calibration) {
        TOV_TRY(makeScalingMap(*c.requestMainImage, out.mainLuma, plain.mainMapX, plain.mainMapY,
                               plain.mainMapSize));
        TOV_TRY(makeScalingMap(*c.requestAuxImage, out.auxLuma, plain.auxMapX, plain.auxMapY,
                               plain.auxCanvasSize));
        plain.mapsReady = true;
    }
    const RectifyMaps& m = c.calibration ? c.maps : plain;
    // The images give the sizes of the new maps, so they have to exist beforehand. Chroma may have
    // full or half size, and a pair with masks belongs to the diagonal variant.
    if (!m.mapsReady || m.anyAngle() || !isQuarterTurn(degree) || out.mainLuma.empty() ||
        out.mainChroma.empty() || out.auxLuma.empty() || !(hasFullChroma(out) || hasHalfChroma(out)) ||
        !out.mainMask.empty() || !out.auxMask.empty()) {
        return Status::invalid;
    }
    CorrectedMap corrected[2];
    TOV_TRY(remapCorrected(c, pool, m, {main, aux}, degree, corrected, out));
    toneMatchLut(pool, out.mainLuma, out.auxLuma);
    return Status::ok;
}

Status applyEpipolarCorrectionDiagonal(const TovZvkContext& c, QcvParallelPool* pool, const Mat3& main,
                                       const Mat3& aux, int degree, RectifiedPair& out) {
    const RectifyMaps& m = c.maps;
    // Stricter than the upright variant: calibration is required, chroma must have full size, and
    // both images need masks of their own size, since the spans come from these.
    if (!hasFrames(c) || !c.calibration || !m.mapsReady || !m.anyAngle() || !isQuarterTurn(degree) ||
        out.mainLuma.empty() || out.auxLuma.empty() || !hasFullChroma(out) ||
        !hasMask(out.mainLuma, out.mainMask) || !hasMask(out.auxLuma, out.auxMask)) {
        return Status::invalid;
    }
    // Kept here rather than in remapCorrected because the tone matching below still reads the
    // spans that these objects own.
    CorrectedMap corrected[2];
    TOV_TRY(remapCorrected(c, pool, m, {main, aux}, degree, corrected, out));
    toneMatchApply(out.mainLuma, out.auxLuma, corrected[0].pair().spans, corrected[1].pair().spans);
    return Status::ok;
}

}  // namespace tov
