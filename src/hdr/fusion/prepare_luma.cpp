// How much of each frame the fused luma takes before anything is known about people and motion.
#include <algorithm>
#include <cstdlib>

#include "base/numeric.h"
#include "hdr/align/match_table.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/fusion/fusion.h"
#include "imgproc/parallel/bands.h"
#include "mat/box_sums.h"
#include "mat/map_pixels.h"

namespace tov {
namespace {

/// The mean slope along rows and columns.
void measureSlopes(QcvParallelPool* pool, const ImageMat& luma, ImageMat& slopes) {
    const int last = luma.cols - 1;
    forEachRow(pool, luma.rows, [&](int y) {
        const uint8_t *const row = luma.row(y), *const above = luma.row(std::max(y - 1, 0)),
                             *const below = luma.row(std::min(y + 1, luma.rows - 1));
        uint8_t* const out = slopes.row(y);
        for (int x = 0; x <= last; ++x) {
            // The neighbours are clamped, so at a border the difference spans one pixel instead of
            // two.
            const int along = row[std::max(x - 1, 0)] - row[std::min(x + 1, last)];
            // A rise of 4 per pixel along the row alone gives 8 >> 1 = 4. The largest sum, 510,
            // halves to 255 and still fits a byte.
            out[x] = static_cast<uint8_t>((std::abs(along) + std::abs(above[x] - below[x])) >> 1);
        }
    });
}

/// High where weights may change from pixel to pixel: on smooth areas, and on structures in bright ones.
Status findKeptWeights(const HdrFrames& run, ImageMat& kept) {
    const ImageMat& bright = run.brightFrame().work.y;
    ImageMat other;
    if (!matTryCreate(kept, bright.rows, bright.cols, kU8) ||
        !matTryCreate(other, bright.rows, bright.cols, kU8)) {
        return Status::noMemory;
    }
    measureSlopes(run.pool, bright, kept);
    measureSlopes(run.pool, run.darkFrame().work.y, other);
    const Plane<uint8_t> plane = kept.plane();
    // The steeper slope of the two frames counts, so an edge that only one of them shows is still
    // found.
    mapPixels(run.pool, plane, plane, other.plane(), [](int a, int b) { return std::max(a, b); });
    TOV_TRY(KME_BoxBlur_Byte(run.pool, plane, 4));
    // Slopes from 5 to 8 give 0 at any brightness; from 9 on it takes a luma above 192 in the
    // bright frame to give 255.
    mapPixels(run.pool, plane, plane, bright.plane(),
              [](int slope, int l) { return slope < 5 || (slope >= 9 && l > 192) ? 255 : 0; });
    TOV_TRY(KME_BoxBlur_Byte(run.pool, plane, 8, BoxGain::twice));
    TOV_TRY(KME_BoxBlur_Byte(run.pool, plane, 8));
    // Full from 64 on, so the map falls off only where few of the surroundings were marked: 40
    // becomes 160.
    mapPixels(run.pool, plane, plane, [](int v) { return std::min(4 * v, 255); });
    return Status::ok;
}

/// Elsewhere a weight gives way to the mean of its surroundings.
Status hdrSmoothWeightByEdges(QcvParallelPool* pool, ImageMat& weight, const ImageMat& kept) {
    // The sums still need rows of the old weight when its plane is being overwritten, hence the
    // copy.
    ImageMat source;
    TOV_TRY(matCopyTo(weight, source));
    return forBoxSums<1>(pool, source.plane<const uint8_t>(), 16,
                         [&](int y, const uint32_t* low, const uint32_t* high) {
                             const uint8_t *const e = kept.row(y), *const w = source.row(y);
                             uint8_t* const out = weight.row(y);
                             for (int x = 0; x < weight.cols; ++x) {
                                 // Multiplying by 60 / 65536, about 1/1092, takes the place of a
                                 // division by the box's area.
                                 const auto mean = static_cast<int>((high[x] - low[x]) * 60 >> 16);
                                 // At e = 0 the mean replaces the weight. At 255 the weight all
                                 // but stays: 128 with a mean of 36 gives (36 + 32640 + 128) >> 8
                                 // = 128.
                                 out[x] = clampU8(((256 - e[x]) * mean + e[x] * w[x] + 128) >> 8);
                             }
                         });
}

Status weighFrames(HdrFrames& run) {
    constexpr int kNearWhite = 225;
    const ImageMat& luma = run.brightFrame().work.y;
    ImageMat &bright = run.brightFrame().blendWeight, &dark = run.darkFrame().blendWeight;
    if (!matTryCreate(bright, luma.rows, luma.cols, kU8) || !matTryCreate(dark, luma.rows, luma.cols, kU8)) {
        return Status::noMemory;
    }
    // Both weights follow the bright frame's luma. Below 225 only the bright frame counts; from
    // there on, where it is nearly clipped, the dark one leads with 128 to 36.
    mapPixels(run.pool, bright.plane(), luma.plane(), [](int l) { return l < kNearWhite ? 128 : 36; });
    mapPixels(run.pool, dark.plane(), luma.plane(), [](int l) { return l < kNearWhite ? 0 : 128; });
    ImageMat kept;
    TOV_TRY(findKeptWeights(run, kept));
    // Both weights are smoothed with the same map, so that they change in the same places.
    TOV_TRY(hdrSmoothWeightByEdges(run.pool, dark, kept));
    return hdrSmoothWeightByEdges(run.pool, bright, kept);
}

/// What the match table can't know: shutters and lamps light parts of a picture differently.
Status followLocalBrightness(const HdrFrames& run, HdrAlignment& alignment) {
    const ImageMat& bright = run.brightFrame().work.y;
    const Plane<uint8_t> matched = alignment.matched.y.plane();
    ImageMat difference;
    if (!matTryCreate(difference, bright.rows, bright.cols, kS8)) return Status::noMemory;
    const auto d = difference.plane<int8_t>();
    // The difference is signed and limited to 8 bits, so a gap beyond -128 or 127 is followed only
    // that far.
    mapPixels(run.pool, d, bright.plane(), matched, [](int l, int m) { return clampTo(l - m, -128, 127); });
    // The wide blur leaves only differences of whole regions. Where the bright frame has 140 and
    // the matched one 120 over a large area, the matched one gains 20, while small details that
    // differ hardly count.
    TOV_TRY(KME_BoxBlur_Int8(run.pool, d, 64));
    mapPixels(run.pool, matched, matched, d, [](int m, int by) { return clampU8(m + by); });
    return Status::ok;
}

}  // namespace

Status hdrPrepareLuma(HdrFrames& run, HdrAlignment& alignment, HdrMasks& masks) {
    // If this step or the next fails, highlightLevel isn't set.
    TOV_TRY(weighFrames(run));
    TOV_TRY(followLocalBrightness(run, alignment));
    masks.highlightLevel = findHighlightLevel(run.darkFrame().histogram, run.brightFrame().histogram);
    return Status::ok;
}

}  // namespace tov
