/*
 * Blends the bright frame's light back into the finished luma on skin. First a slightly lifted
 * copy of the bright luma is made, which keeps the plain luma deep inside skin; then a weight map
 * says where the result takes it. Both mixtures go through hdrPyramidFusion with a weight and its
 * complement. The result is read from and written to fusion.fused.y, which must be filled before.
 */
#include <algorithm>
#include <array>

#include "hdr/frames/plane_tools.h"
#include "hdr/fusion/luma_steps.h"
#include "hdr/fusion/pyramid_fusion.h"
#include "imgproc/parallel/bands.h"
#include "mat/map_pixels.h"

namespace tov {
namespace {

/// Both weights are never 0 at once, so that a mixture has something everywhere.
void complement(QcvParallelPool* pool, const ImageMat& weight, ImageMat& other) {
    mapPixels(pool, other.plane(), weight.plane(), [](int w) { return std::min(256 - w, 255); });
}

/// The bright frame, a little brighter except deep inside skin.
Status makeSkinLight(const HdrFrames& run, const HdrPeople& people, ImageMat& weight, ImageMat& other,
                     ImageMat& light) {
    const ImageMat& luma = run.brightFrame().work.y;
    std::array<uint8_t, 256> curve;
    for (int i = 0; i < 256; ++i) {
        curve[static_cast<size_t>(i)] = static_cast<uint8_t>(hdrLiftedLevel(i, 255, 1.14));
    }
    mapPixels(run.pool, light.plane(), luma.plane(), [&](uint8_t l) { return curve[l]; });
    // The erosion limits the plain luma to the inside of the skin mask; the complement gives the
    // lifted copy the rest.
    TOV_TRY(matCopyTo(people.skinMask, weight));
    KME_Erode_N(weight.plane(), 32);
    complement(run.pool, weight, other);
    return hdrPyramidFusion(run.pool, {luma.plane(), weight.plane()}, {light.plane(), other.plane()},
                            light.plane(), 6);
}

/// Where the result takes that light: on skin, but neither along its edges nor where it is nearly white.
void weighSkin(const HdrFrames& run, const HdrPeople& people, const HdrMasks& masks, const ImageMat& light,
               const ImageMat& inner, ImageMat& weight) {
    forEachRow(run.pool, weight.rows, [&](int y) {
        for (int x = 0; x < weight.cols; ++x) {
            // Skin that the erosion in `inner` has removed is the edge.
            const bool edge = people.skinMask.row(y)[x] != 0 && inner.row(y)[x] == 0;
            int w = edge || masks.saturationMask.row(y)[x] ? 0 : people.softSkin.row(y)[x];
            // This overrides both the edge and the saturation test, but not the fading by
            // brightness below.
            if (masks.ghostWithHighlights && masks.ghostMask.row(y)[x]) w = 255;
            // Full up to a light of 200, none from 232 on. At 216 the share is 16, and a w of 255
            // becomes 4096 >> 5 = 128.
            const int share = std::clamp(232 - light.row(y)[x], 0, 32);
            weight.row(y)[x] = static_cast<uint8_t>((share * w + 16) >> 5);
        }
    });
}

}  // namespace

Status hdrProtectSkin(const HdrFrames& run, const HdrPeople& people, const HdrMasks& masks,
                      HdrFusion& fusion) {
    ImageMat weight, other, light, inner;
    for (ImageMat* m : {&weight, &other, &light}) {
        if (!matTryCreate(*m, run.workHeight, run.workWidth, kU8)) return Status::noMemory;
    }
    TOV_TRY(makeSkinLight(run, people, weight, other, light));
    TOV_TRY(matCopyTo(people.skinMask, inner));
    KME_Erode_N(inner.plane(), 16);
    // `weight` and `other` served makeSkinLight as scratch planes and are filled anew here, so
    // this has to come after it.
    weighSkin(run, people, masks, light, inner, weight);
    complement(run.pool, weight, other);
    const Plane<uint8_t> result = fusion.fused.y.plane();
    return hdrPyramidFusion(run.pool, {light.plane(), weight.plane()}, {result, other.plane()}, result, 4);
}

}  // namespace tov
