/*
 * Turns a silhouette and the levels of a window into weights from 0 to 255 that say how much a
 * pixel belongs to the subject. The silhouette is first softened along its faint parts, which also
 * yields the fringe map; both then go as a SubjectView into the attenuating functions. Those lower
 * an existing weight by the larger of two values, the focus ramp and a term for subject over
 * smooth surroundings. mergeMaskIntoRamp works the other way and can only raise a ramp. Scratch
 * maps, and often the output map too, are reused from step to step, so the order of the calls
 * matters.
 */
#include "engine/refocus/subject_weight_mask.h"

#include <algorithm>

#include "base/numeric.h"
#include "engine/filters/morphology.h"
#include "mat/box_filter.h"
#include "mat/edges.h"
#include "mat/map_pixels.h"
#include "mat/masks.h"
#include "mat/percentiles.h"
#include "mat/resize.h"
#include "mat/scratch_maps.h"
#include "mat/smooth.h"
#include "mat/tone.h"

namespace tov {
namespace {

/// In-focus weight by level: 255 up to 1/8 of the window's strongest blur, 0 from 1/2 on.
ToneTable focusRampFromLevels(Plane<const uint8_t> levels) {
    const int strongest = imagePercentileRange(levels, 20).high;
    const int sharp = strongest / 8, blurred = strongest / 2;
    ToneTable ramp;
    for (int i = 0; i < 256; ++i) {
        // With a strongest blur of 80, sharp is 10 and blurred is 40, and level 25 gives 255 - 15
        // * 255 / 30 = 128. The last case is reached only for sharp <= i < blurred, so its divisor
        // is never 0.
        ramp[static_cast<size_t>(i)] = clampU8(i < sharp      ? 255
                                               : i >= blurred ? 0
                                                              : 255 - (i - sharp) * 255 / (blurred - sharp));
    }
    return ramp;
}

enum class Edges { ofSmoothed, ofBoth };

/// The steeper of both directions.
void gradients(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<uint8_t> out, Plane<uint8_t> scratch) {
    edgeGradientThreshold(pool, luma, out, 8, 48);
    edgeGradientThreshold2(pool, luma, scratch, 8, 48);
    maxInPlace8(pool, out, scratch);
}

/// 255 where the picture is smooth, 0 where it has many edges. Edges of what is in focus don't count, except
/// outside the silhouette.
Status smoothAreas(QcvParallelPool* pool, Edges which, Plane<const uint8_t> luma,
                   Plane<const uint8_t> softened, Plane<const uint8_t> focus, Plane<uint8_t> smooth) {
    const ScratchMaps<2> scratch(luma.width, luma.height);
    if (!scratch) return Status::noMemory;
    const auto [edges, other] = scratch.planes;
    TOV_TRY(blur7Tap(pool, luma, other));
    gradients(pool, other, edges, smooth);
    if (which == Edges::ofBoth) {
        // The smoothed picture in other is no longer needed and gives way to scratch. Taking the
        // minimum afterwards drops fine texture that vanishes when smoothed.
        gradients(pool, luma, smooth, other);
        minInPlace8(pool, edges, smooth);
    }
    mapPixels(pool, edges, Plane<const uint8_t>(edges), softened, focus, [](int edge, int subject, int f) {
        // Below 16 the silhouette scales the fade down. With an edge of 200 and focus 160, a
        // silhouette of 8 gives fade 80 and leaves 137, while 16 or more gives fade 160 and leaves
        // 74. From focus 196 on the silhouette no longer matters.
        const int fade = subject < 16 && f < 196 ? subject * f >> 4 : f;
        return (edge * (255 - fade) + 128) >> 8;
    });
    // The box grows with the window: a shorter side of 1000 gives radius 6 and size 13, and small
    // windows stay at 5.
    const int radius = static_cast<int>(std::min(luma.width, luma.height) * 0.00625);
    TOV_TRY(boxFilter(pool, edges, other, std::max(2 * radius + 1, 5)));
    // Density up to 16 counts as smooth (255), 24 gives 128, and 32 or more gives 0.
    mapPixels(pool, smooth, other,
              [](int density) { return std::min(512 - 16 * clampTo(density, 16, 32), 255); });
    return Status::ok;
}

// A face of 200 in a picture of 1000 x 750 gives 0.6. From a third of the longer side on it is 1,
// and no face at all gives 0.4.
float sizeInPicture(int face, MatSize image) {
    return clampTo(3.0f * static_cast<float>(face) / static_cast<float>(std::max(image.width, image.height)),
                   0.4f, 1.0f);
}

/// `size` is that of the face in the picture, 0.4 to 1; `sizeForFaint` the one that says what is faint.
Status softenFringe(QcvParallelPool* pool, Plane<const uint8_t> mask, float size, float sizeForFaint,
                    Plane<uint8_t> softened, Plane<uint8_t> fringe) {
    constexpr int kCertain = 128, kBody = 86;
    const ScratchMaps<2> scratch(mask.width, mask.height);
    if (!scratch) return Status::noMemory;
    const auto [wide, body] = scratch.planes;
    // A shorter side of 200 gives reach 10 and half 5. With size and sizeForFaint 0.6, spread
    // becomes 6 and faint 15 / 1.2 = 12.
    const int reach = static_cast<int>(std::min(std::min(mask.width, mask.height) * 0.05 + 0.5, 10.0));
    const int half = std::max(reach / 2, 1);

    // Dilating and then eroding closes small gaps, so holes inside the body aren't taken for
    // fringe below.
    dilate7x7(pool, mask, wide);
    erode7x7(pool, wide, body);
    mapPixels(pool, fringe, mask, [](uint8_t m) { return m < kCertain ? m : 0; });
    const int spread = static_cast<int>(double{static_cast<float>(reach) * size} + 0.5);
    TOV_TRY(boxFilter(pool, fringe, wide, std::max(spread, 1)));
    const int faint = static_cast<int>(static_cast<float>(reach + half) / (sizeForFaint + sizeForFaint));
    // Fringe is where enough faint silhouette lies nearby, but outside the closed body. The blur
    // that follows gives this hard mask soft edges for the blend.
    mapPixels(pool, wide, wide, body, [=](uint8_t w, uint8_t b) { return w > faint && b < kBody ? 255 : 0; });
    TOV_TRY(boxFilter(pool, wide, fringe, half));

    TOV_TRY(boxFilter(pool, mask, wide, (reach + half) / 2));
    // Without this maximum the blur would lower the silhouette along its own edge.
    maxInPlace8(pool, wide, mask);
    alphaBlendByMask(pool, mask, wide, softened, fringe);
    return Status::ok;
}

Status attenuate(QcvParallelPool* pool, Edges edges, Plane<const uint8_t> levels, const SubjectView& subject,
                 Plane<const uint8_t> luma, Plane<uint8_t> weight) {
    const ScratchMaps<2> scratch(levels.width, levels.height);
    if (!scratch) return Status::noMemory;
    const auto [focus, keep] = scratch.planes;
    TOV_TRY(boxFilter(pool, levels, keep, 1));
    // Erosion takes the lowest level around a pixel, so one right beside something sharp counts as
    // sharp too. The ramp itself is built from the untouched levels.
    erode3x3(pool, keep, focus);
    applyTone(pool, focusRampFromLevels(levels), focus);
    TOV_TRY(smoothAreas(pool, edges, luma, subject.softened, focus, keep));

    const ToneTable certainty = toneGammaLut(1.6, 96);
    mapPixels(pool, keep, Plane<const uint8_t>(keep), subject.softened, subject.fringe,
              [&](int smooth, uint8_t s, uint8_t fringe) {
                  const int inside = certainty[s] * smooth >> 8;
                  // Blends by fringe: at 0 only the certain silhouette counts, from 32 on the
                  // smoothness alone. With smooth 240, inside 80 and fringe 16 the result is 160.
                  return ((smooth - inside) * std::min<int>(fringe, 32) + 32 * inside) >> 5;
              });
    // The shift divides by 256, not 255, so even a full weight of 255 comes out as 254.
    mapPixels(pool, weight, weight, keep, focus, [](int w, int k, int f) { return std::max(k, f) * w >> 8; });
    return Status::ok;
}

}  // namespace

Status softenMaskFringe(QcvParallelPool* pool, Plane<const uint8_t> mask, int largestFace, MatSize image,
                        Plane<uint8_t> softened, Plane<uint8_t> fringe) {
    const float size = sizeInPicture(largestFace, image);
    return softenFringe(pool, mask, size, size, softened, fringe);
}

Status softenMaskFringe2(QcvParallelPool* pool, Plane<const uint8_t> mask, int largestFace, int largestOther,
                         MatSize image, Plane<uint8_t> softened, Plane<uint8_t> fringe) {
    const float size = sizeInPicture(largestOther > 0 ? largestOther : largestFace, image);
    // Without a face the limit for faint parts drops: at size 0.6 and reach 10 it falls from 12 to
    // 15 / 1.8 = 8.
    return softenFringe(pool, mask, size, largestFace > 0 ? size : 1.5f * size, softened, fringe);
}

Status resizeIntoRect(QcvParallelPool* pool, Plane<const uint8_t> src, const __tag_rect& r,
                      Plane<uint8_t> dst) {
    // Clearing comes first, so a rectangle that is refused still leaves a defined map of zeros,
    // and the result is ok.
    mapPixels(pool, dst, dst, [](uint8_t) { return 0; });
    if (r.left < 0 || r.top < 0 || r.left >= r.right || r.top >= r.bottom || r.right > dst.width ||
        r.bottom > dst.height)
        return Status::ok;
    return resizeBilinear(pool, src, dst.window(r.left, r.top, r.right - r.left, r.bottom - r.top));
}

Status maskPresence(QcvParallelPool* pool, Plane<const uint8_t> mask, Plane<uint8_t> presence) {
    const ScratchMaps<1> scratch(mask.width, mask.height);
    if (!scratch) return Status::noMemory;
    maskAboveThreshold(pool, mask, scratch.planes[0], 5);
    dilate5x5(pool, scratch.planes[0], presence);
    return Status::ok;
}

Status attenuateByFocusRamp(QcvParallelPool* pool, Plane<const uint8_t> levels, Plane<uint8_t> weight) {
    const ScratchMaps<1> scratch(levels.width, levels.height);
    if (!scratch) return Status::noMemory;
    const Plane<uint8_t> lowest = scratch.planes[0];
    const ToneTable ramp = focusRampFromLevels(levels);
    erode3x3(pool, levels, lowest);
    mapPixels(pool, weight, weight, lowest, [&ramp](uint8_t w, uint8_t l) { return ramp[l] * w >> 8; });
    return Status::ok;
}

Status attenuateRefinedWindow(QcvParallelPool* pool, Plane<const uint8_t> levels, const SubjectView& subject,
                              Plane<const uint8_t> luma, Plane<uint8_t> weight) {
    return attenuate(pool, Edges::ofSmoothed, levels, subject, luma, weight);
}

Status attenuateRefinedWindow2(QcvParallelPool* pool, Plane<const uint8_t> levels, const SubjectView& subject,
                               Plane<const uint8_t> luma, Plane<uint8_t> weight) {
    return attenuate(pool, Edges::ofBoth, levels, subject, luma, weight);
}

Status mergeMaskIntoRamp(QcvParallelPool* pool, Plane<const uint8_t> softened, Plane<uint8_t> ramp) {
    constexpr int kLikely = 128, kCertain = 197;
    const ScratchMaps<2> scratch(ramp.width, ramp.height);
    if (!scratch) return Status::noMemory;
    const auto [near, around] = scratch.planes;
    dilate7x7(pool, ramp, near);
    TOV_TRY(boxFilter(pool, softened, around, 15));
    mapPixels(pool, near, near, around, softened, [=](int focus, int most, int mask) {
        // A mask of 150 joins if the ramp within three pixels and the mean silhouette around it
        // both exceed 128. If the mean is only 120 it gives 0, and the maximum below keeps the
        // ramp as it was.
        const bool joins = mask > kLikely && focus > kLikely && most > kLikely;
        return mask > kCertain || joins ? mask : 0;
    });
    maxInPlace8(pool, ramp, near);
    return Status::ok;
}

}  // namespace tov
