/*
 * Fuses the u and v planes of the two frames at working size and records how far each frame's own
 * chroma is from the result. Weights come from the masks, the bright frame's selection weight and
 * its luma. The dark frame's chroma is first scaled towards the fused luma, so `fused.y` must be
 * final before this runs, and `fused.u` and `fused.v` must already have their size. Both planes
 * then go through the same fusion and the same writing of offsets.
 */
#include <algorithm>
#include <cstdlib>

#include "base/numeric.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/fusion/chroma_scale.h"
#include "hdr/fusion/fusion.h"
#include "hdr/fusion/pyramid_fusion.h"
#include "imgproc/parallel/bands.h"
#include "mat/map_pixels.h"

namespace tov {
namespace {

struct ChromaWeights {
    ImageMat dark, bright;
    ImageMat wide;  ///< where one frame alone counts nearby, so that colours have to flow over far
};

/// The dark frame's part grows as the bright one nears white, where colours are lost.
int darkShare(int bright) { return bright < 64 ? 0 : bright < 192 ? bright - 64 : 2 * bright - 256; }

// Where a mask is set, the selection weight decides, elsewhere the bright luma: 224 gives dark 192
// and bright 63. The two add up to 255 at every pixel, so the fusion doesn't meet a pair of zeros.
Status weighChroma(const HdrFrames& run, const HdrMasks& masks, ChromaWeights& weights) {
    for (ImageMat* m : {&weights.dark, &weights.bright, &weights.wide}) {
        if (!matTryCreate(*m, run.workHeight, run.workWidth, kU8)) return Status::noMemory;
    }
    const HdrFrame& bright = run.brightFrame();
    forEachRow(run.pool, run.workHeight, [&](int y) {
        for (int x = 0; x < run.workWidth; ++x) {
            const bool decided = masks.saturationMask.row(y)[x] || masks.ghostMask.row(y)[x];
            const int dark =
                decided ? 255 - bright.selectionWeight.row(y)[x] : darkShare(bright.work.y.row(y)[x]);
            weights.dark.row(y)[x] = static_cast<uint8_t>(dark);
            weights.bright.row(y)[x] = static_cast<uint8_t>(255 - dark);
            weights.wide.row(y)[x] = decided ? 255 : 0;
        }
    });
    KME_Dilate_N(weights.wide.plane(), 16);
    return KME_BoxBlur_Byte(run.pool, weights.wide.plane(), 16);
}

/// A chroma difference for the mean of both lumas.
int scaleChroma(int d, int from, int to) {
    // Half the even sum of the lumas, over `from`, is the factor; adding `from` with the sign of
    // `d` rounds halves away from 0. With from 100 and to 151, 10 becomes 2600 / 200 = 13, and -10
    // becomes -13.
    return (d * ((from + to) & ~1) + (d >= 0 ? from : -from)) / (2 * from);
}

/// The dark frame's chroma as it would be at the fused luma.
Status scaleDarkChroma(const HdrFrames& run, const HdrFusion& fusion, ImageMat& u, ImageMat& v) {
    const Yuv444& dark = run.darkFrame().work;
    TOV_TRY(matCopyTo(dark.u, u));
    TOV_TRY(matCopyTo(dark.v, v));
    forEachRow(run.pool, run.workHeight, [&](int y) {
        uint8_t *const us = u.row(y), *const vs = v.row(y);
        for (int x = 0; x < run.workWidth; ++x) {
            const int from = dark.y.row(y)[x];
            // Black has no ratio to scale by and would divide by 0; the copied chroma stays.
            if (from == 0) continue;
            const int to = chromaLuma(from, fusion.fused.y.row(y)[x]);
            const int du = us[x] - 128, dv = vs[x] - 128;
            int newU = scaleChroma(du, from, to), newV = scaleChroma(dv, from, to);
            // Scaling up also enlarges the noise of nearly grey pixels: from 20 to 100 turns a
            // difference of 5 into 15. Both differences have to be small, so that a clear colour
            // with one small component isn't touched.
            if ((from + to) >> 1 > from && std::abs(du) <= 7 && std::abs(dv) <= 7) {
                newU = calmChroma(du, newU);
                newV = calmChroma(dv, newV);
            }
            us[x] = clampU8(newU + 128);
            vs[x] = clampU8(newV + 128);
        }
    });
    return Status::ok;
}

Status fusePlane(QcvParallelPool* pool, const ImageMat& dark, const ImageMat& bright,
                 const ChromaWeights& weights, ImageMat& fused) {
    ImageMat single;
    if (!matTryCreate(single, fused.rows, fused.cols, kU8)) return Status::noMemory;
    const WeightedPlane a = {dark.plane(), weights.dark.plane()},
                        b = {bright.plane(), weights.bright.plane()};
    TOV_TRY(hdrPyramidFusion(pool, a, b, fused.plane()));
    TOV_TRY(hdrPyramidFusion(pool, a, b, single.plane(), 1));
    // A rounded blend of both results: at w 51, wide 140 and near 120 give 124.
    mapPixels(pool, fused.plane(), fused.plane(), single.plane(), weights.wide.plane(),
              [](int wide, int near, int w) { return (2 * (w * wide + (255 - w) * near) + 255) / 510; });
    return Status::ok;
}

/// Small differences to the bright frame are noise where the output is that frame.
int dropSmall(int d) { return d > 4 ? d - 4 : d < -3 ? d + 4 : 0; }

void writeOffsets(HdrFrames& run, HdrFusion& fusion, const ImageMat& brightPart, ImageMat Yuv444::*plane) {
    HdrFrame &bright = run.brightFrame(), &dark = run.darkFrame();
    forEachRow(run.pool, run.workHeight, [&](int y) {
        uint8_t* const fused = (fusion.fused.*plane).row(y);
        for (int x = 0; x < run.workWidth; ++x) {
            const int own = (bright.work.*plane).row(y)[x], share = brightPart.row(y)[x];
            int d = fused[x] - own;
            // With share 128, a difference of 10 is cut to 6 and then mixed back to 8. `fused` is
            // changed along with it, before the dark offset is taken, so that both offsets
            // describe the same colour.
            if (share > 0) {
                d = (dropSmall(d) * share + (256 - share) * d + 128) >> 8;
                fused[x] = clampU8(own + d);
            }
            (bright.offset.*plane).row(y)[x] = clampU8(d + 128);
            (dark.offset.*plane).row(y)[x] = clampU8(fused[x] - (dark.work.*plane).row(y)[x] + 128);
        }
    });
}

}  // namespace

Status hdrFuseChroma(HdrFrames& run, const HdrMasks& masks, HdrFusion& fusion) {
    ChromaWeights weights;
    ImageMat darkU, darkV, brightPart;
    TOV_TRY(weighChroma(run, masks, weights));
    TOV_TRY(scaleDarkChroma(run, fusion, darkU, darkV));
    const Yuv444& bright = run.brightFrame().work;
    TOV_TRY(fusePlane(run.pool, darkU, bright.u, weights, fusion.fused.u));
    TOV_TRY(fusePlane(run.pool, darkV, bright.v, weights, fusion.fused.v));

    TOV_TRY(matCopyTo(run.brightFrame().selectionWeight, brightPart));
    TOV_TRY(KME_BoxBlur_Byte(run.pool, brightPart.plane(), 8));
    for (ImageMat Yuv444::*plane : {&Yuv444::u, &Yuv444::v}) {
        for (HdrFrame& frame : run.frames) {
            if (!matTryCreate(frame.offset.*plane, run.workHeight, run.workWidth, kU8))
                return Status::noMemory;
        }
        writeOffsets(run, fusion, brightPart, plane);
    }
    return Status::ok;
}

}  // namespace tov
