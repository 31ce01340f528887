#include "engine/rectify/rectify_pair.h"

#include <algorithm>

#include "engine/mat/colour.h"
#include "engine/mat/image_desc.h"
#include "engine/mat/smooth.h"
#include "engine/mat/tone.h"
#include "engine/rectify/remap.h"
#include "engine/rectify/remap_420.h"
#include "engine/rectify/warp.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// Whether a frame's planes can be read as it describes them.
bool readable(const __tag_PXFR_OFFSCREEN* image, bool withChroma) {
    Plane<uint8_t> planes[4];  // in either order of chroma
    return image && image->width >= 2 && image->height >= 2 &&
           planesAs(withChroma ? TOV_NV21 : TOV_GRAY8, *image, planes) == Status::ok;
}

/// The caller's luma, or a smoothed copy of it.
Status smoothedLuma(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& image, int size, ImageMat& copy,
                    Plane<const uint8_t>& luma) {
    luma = lumaPlane(image);
    if (size < 1 || size > 3) return Status::ok;
    if (!matTryCreate(copy, image.height, image.width, kU8)) return Status::noMemory;
    constexpr Status (*blurs[])(QcvParallelPool*, Plane<const uint8_t>, Plane<uint8_t>) = {blur3Tap, blur5Tap,
                                                                                           blur7Tap};
    const Status status = blurs[size - 1](pool, luma, copy.plane());
    luma = copy.plane();
    return status;
}

/// Carries a map into the corrected frame: its value where the inverse correction leads. The stored map keeps
/// the caller's orientation, the new one has the request's.
class TurnedMap {
  public:
    TurnedMap(const MapPair& stored, const Mat3& correction, int degree, MatSize size)
        : stored_(stored), back_(inverse(correction)), degree_(degree), size_(size) {}

    /// Only the pixels inside `region`.
    void fill(QcvParallelPool* pool, const Region& region, Plane<float> x, Plane<float> y) const {
        forBands(pool, size_.height, bands(8), [&](int first, int end, int) {
            for (int row = first; row < end; ++row) {
                const Vec3 start = back_ * Vec3{0, static_cast<double>(row), 1};
                const Range columns = region.span(row);
                for (int column = columns.begin; column < columns.end; ++column) {
                    const double r = 1 / (start[2] + back_(2, 0) * column);
                    sample((start[0] + back_(0, 0) * column) * r, (start[1] + back_(1, 0) * column) * r,
                           x.at(column, row), y.at(column, row));
                }
            }
        });
    }

  private:
    void sample(double u, double v, float& outX, float& outY) const {
        const double right = size_.width - 1, bottom = size_.height - 1;
        const auto [s, t] = degree_ == 90    ? std::pair{v, right - u}
                            : degree_ == 180 ? std::pair{right - u, bottom - v}
                            : degree_ == 270 ? std::pair{bottom - v, u}
                                             : std::pair{u, v};
        // Positions outside take the edge's value; the comparison also catches what isn't a number.
        const auto inside = [](double p, int last) {
            return p > 0 ? std::min(p, static_cast<double>(last)) : 0.0;
        };
        const double at = inside(s, stored_.x.width - 1), down = inside(t, stored_.x.height - 1);
        const int i = std::min(static_cast<int>(at), std::max(stored_.x.width - 2, 0));
        const int j = std::min(static_cast<int>(down), std::max(stored_.x.height - 2, 0));
        const int i1 = std::min(i + 1, stored_.x.width - 1), j1 = std::min(j + 1, stored_.x.height - 1);
        const auto ws = static_cast<float>(at - i), wt = static_cast<float>(down - j);
        const auto blend = [&](const Plane<const float>& m) {
            const float top = m.at(i, j) + ws * (m.at(i1, j) - m.at(i, j));
            const float bottomRow = m.at(i, j1) + ws * (m.at(i1, j1) - m.at(i, j1));
            return top + wt * (bottomRow - top);
        };
        outX = blend(stored_.x);
        outY = blend(stored_.y);
    }

    MapPair stored_;
    Mat3 back_;
    int degree_;
    MatSize size_;
};

/// The valid part of each row of a mask, which becomes solid between its ends. Without a mask, all is valid.
Status findSpans(QcvParallelPool* pool, ImageMat& mask, Buf<RowSpan>& spans) {
    if (mask.empty()) return Status::ok;
    spans = Buf<RowSpan>::alloc(mask.rows);
    if (!spans) return Status::noMemory;
    fillRegionRows(pool, mask.plane(), spans.data(), mask.plane());
    return Status::ok;
}

Status moveMask(QcvParallelPool* pool, const Mat3& correction, ImageMat& mask) {
    if (mask.empty()) return Status::ok;
    ImageMat before;
    TOV_TRY(matCopyTo(mask, before));
    warpDisparityToView(pool, before.plane(), mask.plane(), inverse(correction), Filter::nearest);
    return Status::ok;
}

/// One camera's map with a correction folded in.
class CorrectedMap {
  public:
    /// For a frame of the size of `like`. The mask of its valid part moves with the correction.
    Status make(QcvParallelPool* pool, const MapPair& stored, const Mat3& correction, int degree,
                const ImageMat& like, ImageMat& mask) {
        size_ = {like.cols, like.rows};
        x_ = Buf<float>::alloc(like.total());
        y_ = Buf<float>::alloc(like.total());
        if (!x_ || !y_) return Status::noMemory;
        TOV_TRY(moveMask(pool, correction, mask));
        TOV_TRY(findSpans(pool, mask, spans_));
        TurnedMap(stored, correction, degree, size_)
            .fill(pool, {size_.width, size_.height, spans_.data()}, x_.plane(size_.width, size_.height),
                  y_.plane(size_.width, size_.height));
        return Status::ok;
    }
    MapPair pair() const { return mapPair(x_, y_, size_, spans_.data()); }

  private:
    Buf<float> x_, y_;
    Buf<RowSpan> spans_;
    MatSize size_;
};

/// Maps that only bring a frame to the size of `like`.
Status makeScalingMap(const __tag_PXFR_OFFSCREEN& frame, const ImageMat& like, Buf<float>& mapX,
                      Buf<float>& mapY, MatSize& size) {
    mapX = Buf<float>::alloc(like.total());
    mapY = Buf<float>::alloc(like.total());
    if (!mapX || !mapY) return Status::noMemory;
    size = {like.cols, like.rows};
    const float toFrameX = static_cast<float>(frame.width) / static_cast<float>(size.width);
    const float toFrameY = static_cast<float>(frame.height) / static_cast<float>(size.height);
    const Plane<float> x = mapX.plane(size.width, size.height), y = mapY.plane(size.width, size.height);
    for (int row = 0; row < size.height; ++row)
        for (int column = 0; column < size.width; ++column) {
            x.at(column, row) = (static_cast<float>(column) + 0.5f) * toFrameX - 0.5f;
            y.at(column, row) = (static_cast<float>(row) + 0.5f) * toFrameY - 0.5f;
        }
    return Status::ok;
}

/// A copy of a map's mask, which stays as it is.
Status copyMask(const Buf<uint8_t>& from, MatSize size, ImageMat& to) {
    matRelease(to);
    if (!from) return Status::ok;
    if (!matTryCreate(to, size.height, size.width, kU8)) return Status::noMemory;
    std::copy(from.begin(), from.end(), to.data);
    return Status::ok;
}

/// Whether an image comes with its mask, or with none where it has no need of one.
bool hasMask(const ImageMat& image, const ImageMat& mask, bool needed) {
    return needed ? mask.data && mask.cols == image.cols && mask.rows == image.rows : mask.empty();
}

bool hasFullChroma(const RectifiedPair& pair) {
    return pair.mainChroma.rows == pair.mainLuma.rows && pair.mainChroma.cols == pair.mainLuma.cols;
}
bool hasHalfChroma(const RectifiedPair& pair) {
    return pair.mainChroma.rows == pair.mainLuma.rows / 2 && pair.mainChroma.cols == pair.mainLuma.cols / 2;
}

Status remapMainChroma(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& frame, const MapPair& map,
                       RectifiedPair& out) {
    const Plane<ChromaPair> chroma = out.mainChroma.plane<ChromaPair>();
    if (!hasFullChroma(out)) return remapChroma420SpansMT(pool, chromaPlane(frame), chroma, map);
    remapChroma(pool, chromaPlane(frame), chroma, map);
    return Status::ok;
}

}  // namespace

Status rectifyImagePair(const TovZvkContext& c, RectifiedPair& out, bool fullChroma) {
    const RectifyMaps& m = c.maps;
    if (!c.calibration || !m.mapsReady || !readable(c.requestMainImage, true) ||
        !readable(c.requestAuxImage, false)) {
        return Status::invalid;
    }
    const __tag_PXFR_OFFSCREEN &main = *c.requestMainImage, &aux = *c.requestAuxImage;
    Buf<RowSpan> mainSpans, auxSpans;
    TOV_TRY(copyMask(m.mainValidMask, m.mainMapSize, out.mainMask));
    TOV_TRY(copyMask(m.auxValidMask, m.auxCanvasSize, out.auxMask));
    TOV_TRY(findSpans(c.bandPool, out.mainMask, mainSpans));
    TOV_TRY(findSpans(c.bandPool, out.auxMask, auxSpans));
    const MapPair mainMap = mapPair(m.mainMapX, m.mainMapY, m.mainMapSize, mainSpans.data());
    const MapPair auxMap = mapPair(m.auxMapX, m.auxMapY, m.auxCanvasSize, auxSpans.data());
    TOV_TRY(checkReach(mainMap, main.width, main.height));
    TOV_TRY(checkReach(auxMap, aux.width, aux.height));

    const int rows = m.mainMapSize.height, cols = m.mainMapSize.width, shift = fullChroma ? 0 : 1;
    if (!matTryCreate(out.mainLuma, rows, cols, kU8) ||
        !matTryCreate(out.mainChroma, rows >> shift, cols >> shift, kU8C2) ||
        !matTryCreate(out.auxLuma, m.auxCanvasSize.height, m.auxCanvasSize.width, kU8)) {
        return Status::noMemory;
    }
    remapLumaMT(c.bandPool, lumaPlane(main), out.mainLuma.plane(), mainMap, LumaSampling::mean);
    TOV_TRY(remapMainChroma(c.bandPool, main, mainMap, out));
    remapLumaMT(c.bandPool, lumaPlane(aux), out.auxLuma.plane(), auxMap, LumaSampling::mean);
    if (main.format == TOV_NV12) swapChromaPairs(c.bandPool, out.mainChroma.plane<ChromaPair>());
    if (m.anyAngle())
        toneMatchApply(out.mainLuma, out.auxLuma, mainSpans.data(), auxSpans.data());
    else
        toneMatchMatrices(out.mainLuma, out.auxLuma, {m.auxCanvasOffset.x, m.auxCanvasOffset.y, cols, rows});
    return Status::ok;
}

Status applyEpipolarCorrection(const TovZvkContext& c, QcvParallelPool* pool, const Mat3& mainCorrection,
                               const Mat3& auxCorrection, int degree, RectifiedPair& out) {
    if (!readable(c.requestMainImage, true) || !readable(c.requestAuxImage, false)) return Status::invalid;
    const __tag_PXFR_OFFSCREEN &main = *c.requestMainImage, &aux = *c.requestAuxImage;
    RectifyMaps plain;
    if (!c.calibration) {
        TOV_TRY(makeScalingMap(main, out.mainLuma, plain.mainMapX, plain.mainMapY, plain.mainMapSize));
        TOV_TRY(makeScalingMap(aux, out.auxLuma, plain.auxMapX, plain.auxMapY, plain.auxCanvasSize));
        plain.mapsReady = true;
    }
    const RectifyMaps& m = c.calibration ? c.maps : plain;
    if (!m.mapsReady) return Status::invalid;
    if (degree < 0 || degree > 270 || degree % 90 != 0 || out.mainLuma.empty() || out.mainChroma.empty() ||
        out.auxLuma.empty() || !(hasFullChroma(out) || (hasHalfChroma(out) && !m.anyAngle())) ||
        !hasMask(out.mainLuma, out.mainMask, m.anyAngle()) ||
        !hasMask(out.auxLuma, out.auxMask, m.anyAngle())) {
        return Status::invalid;
    }
    CorrectedMap corrected[2];
    TOV_TRY(corrected[0].make(pool, mapPair(m.mainMapX, m.mainMapY, m.mainMapSize), mainCorrection, degree,
                              out.mainLuma, out.mainMask));
    TOV_TRY(corrected[1].make(pool, mapPair(m.auxMapX, m.auxMapY, m.auxCanvasSize), auxCorrection, degree,
                              out.auxLuma, out.auxMask));
    const MapPair mainMap = corrected[0].pair(), auxMap = corrected[1].pair();
    TOV_TRY(checkReach(mainMap, main.width, main.height));
    TOV_TRY(checkReach(auxMap, aux.width, aux.height));

    ImageMat copy;
    Plane<const uint8_t> luma;
    // At any angle, the widest blur isn't on offer.
    const auto blurSize = [&](int size) { return m.anyAngle() && size == 3 ? 0 : size; };
    TOV_TRY(smoothedLuma(pool, main, blurSize(c.recPreBlurSizeMain), copy, luma));
    remapLumaMT(pool, luma, out.mainLuma.plane(), mainMap, LumaSampling::bilinear);
    TOV_TRY(remapMainChroma(pool, main, mainMap, out));
    if (main.format == TOV_NV12) swapChromaPairs(pool, out.mainChroma.plane<ChromaPair>());
    TOV_TRY(smoothedLuma(pool, aux, blurSize(c.recPreBlurSizeAux), copy, luma));
    remapLumaMT(pool, luma, out.auxLuma.plane(), auxMap, LumaSampling::bilinear);
    if (m.anyAngle())
        toneMatchApply(out.mainLuma, out.auxLuma, mainMap.spans, auxMap.spans);
    else
        toneMatchLut(out.mainLuma, out.auxLuma);
    return Status::ok;
}

}  // namespace tov
