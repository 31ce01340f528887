/*
 * Decides for each pixel whether the output takes the dark or the bright frame, and writes the
 * selection weights of both. selectDark gathers blown-out areas, removes what the dark frame can't
 * replace and lets lazy_snapping_diffmask place the boundary. hdrSelectFrames makes the bright
 * weight from that hard selection and smooths only the dark one. The ghost, saturation and
 * difference masks and the soft skin must be ready before.
 */
#include <algorithm>
#include <cstdlib>

#include "base/numeric.h"
#include "hdr/frames/guided_lines.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/masks/lazy_snapping.h"
#include "hdr/masks/stages.h"
#include "mat/map_pixels.h"

namespace tov {
namespace {

Plane<const uint8_t> view(const ImageMat& mat) { return mat.plane<const uint8_t>(); }

/// Where the bright frame has next to nothing to show, and where nothing at all.
struct Whites {
    ImageMat near, strong;
};

Status findWhites(const HdrFrames& run, Whites& whites) {
    const Yuv444& bright = run.brightFrame().work;
    ImageMat around;
    if (!clearedMask(whites.near, bright.y) || !clearedMask(whites.strong, bright.y)) return Status::noMemory;
    const auto brightness = [](int y, int u, int v) {
        // Colour counts half: luma 215 with U 118 and V 138 gives 215 + (20 >> 1) = 225 and is
        // just near white.
        return y + ((std::abs(u - 128) + std::abs(v - 128)) >> 1);
    };
    mapPixels(run.pool, whites.near.plane(), view(bright.y), view(bright.u), view(bright.v),
              [=](int y, int u, int v) { return brightness(y, u, v) >= 225 ? 255 : 0; });
    mapPixels(run.pool, whites.strong.plane(), view(bright.y), view(bright.u), view(bright.v),
              [=](int y, int u, int v) { return brightness(y, u, v) >= 249 ? 255 : 0; });
    // Copied before the specks are removed from `near`, so that small near-white spots still let
    // strong white grow.
    TOV_TRY(matCopyTo(whites.near, around));

    KME_Dilate_N(around.plane(), 1);
    // Strong white spreads by four steps, but the line below keeps only what lies within one step
    // of a near-white pixel.
    KME_Dilate_N(whites.strong.plane(), 4);
    mapPixels(run.pool, whites.strong.plane(), view(whites.strong), view(around),
              [](int strong, int near) { return strong & near; });
    // Eroding first makes specks vanish that are too thin to survive a step; dilating then gives
    // larger areas their extent back.
    KME_Erode_N(whites.near.plane(), 1);
    KME_Dilate_N(whites.near.plane(), 1);
    return Status::ok;
}

/// Where the dark frame is too dark to be used, sooner on skin.
Status findUnderlit(const HdrFrames& run, const HdrPeople& people, ImageMat& underlit) {
    const ImageMat& dark = run.darkFrame().work.y;
    if (!clearedMask(underlit, dark)) return Status::noMemory;
    // Luma 50 is too dark on skin, where the limit is 64, but good enough elsewhere, where it is
    // 32.
    mapPixels(run.pool, underlit.plane(), view(dark), view(people.softSkin),
              [](int y, int skin) { return y < (skin > 128 ? 64 : 32) ? 255 : 0; });
    KME_Erode_N(underlit.plane(), 1);
    KME_Dilate_N(underlit.plane(), 1);
    return Status::ok;
}

/// Takes away what the dark frame can't show, and adds the blown-out regions.
void allowOnly(const HdrFrames& run, const HdrMasks& masks, ImageMat& mask, const ImageMat& forbidden) {
    // Masks hold 0 or 255, so the bits work as a yes or no. The saturation mask is joined last and
    // therefore wins over `forbidden`.
    mapPixels(run.pool, mask.plane(), view(mask), view(forbidden), view(masks.saturationMask),
              [](int set, int no, int always) { return (set & ~no) | always; });
}

/// The pixels that the output takes from the dark frame, with the boundary where both frames agree.
Status selectDark(const HdrFrames& run, const HdrAlignment& alignment, const HdrPeople& people,
                  const HdrMasks& masks, ImageMat& selected) {
    Whites whites;
    ImageMat unusable, ghosts, sure, around;
    TOV_TRY(findWhites(run, whites));
    TOV_TRY(findUnderlit(run, people, unusable));
    mapPixels(run.pool, unusable.plane(), view(unusable), view(masks.ghostMask),
              [](int underlit, int ghost) { return underlit | ghost; });
    TOV_TRY(matCopyTo(masks.ghostMask, ghosts));
    KME_Dilate_N(ghosts.plane(), 1);
    // Strong white is held back by ghosts alone, grown by a step, and not by a dark frame that is
    // underlit there. Near white is held back by both.
    allowOnly(run, masks, whites.strong, ghosts);
    allowOnly(run, masks, whites.near, unusable);

    // Two limits for the cut come from the same near white: shrunk by two steps it is certain,
    // grown by eight it is the most that may be selected. The boundary can settle anywhere between
    // them.
    TOV_TRY(matCopyTo(whites.near, sure));
    TOV_TRY(matCopyTo(whites.near, selected));
    KME_Erode_N(sure.plane(), 2);
    mapPixels(run.pool, sure.plane(), view(sure), view(masks.saturationMask),
              [](int a, int b) { return a | b; });
    KME_Dilate_N(selected.plane(), 8);
    allowOnly(run, masks, selected, unusable);
    TOV_TRY(lazy_snapping_diffmask(run.brightFrame().work.y.plane(), alignment.matched.y.plane(),
                                   sure.plane(), selected.plane(), selected.plane()));
    // The cut leaves the two outermost rows and columns at 0, hence the margin of 2.
    hdrFillOutsideRect(selected.plane(), {2, 2, selected.cols - 2, selected.rows - 2});

    // Strong white within eight steps of the selection joins it without regard to the cut. Farther
    // away it stays with the bright frame.
    TOV_TRY(matCopyTo(selected, around));
    KME_Dilate_N(around.plane(), 8);
    mapPixels(run.pool, selected.plane(), view(selected), view(around), view(whites.strong),
              [](int own, int near, int white) { return own | (near & white); });
    return Status::ok;
}

/// Blurs the selection widely where ghosts and highlights meet, less where the frames differ: a sharp
/// boundary would show there.
Status blendAtGhosts(const HdrFrames& run, const HdrMasks& masks, ImageMat& weight) {
    ImageMat wide, ghosts, difference;
    // The blurs run on copies, since the masks are read-only here and `weight` keeps its values
    // wherever the loop below skips a pixel.
    TOV_TRY(matCopyTo(weight, wide));
    TOV_TRY(matCopyTo(masks.ghostMask, ghosts));
    TOV_TRY(matCopyTo(masks.difference, difference));
    TOV_TRY(KME_BoxBlur_Byte(run.pool, wide.plane(), 8));
    TOV_TRY(KME_BoxBlur_Byte(run.pool, ghosts.plane(), 8));
    TOV_TRY(KME_BoxBlur_Byte(run.pool, difference.plane(), 2, BoxGain::twice));
    TOV_TRY(KME_BoxBlur_Byte(run.pool, difference.plane(), 4));
    for (int y = 0; y < weight.rows; ++y) {
        for (int x = 0; x < weight.cols; ++x) {
            const int mean = wide.row(y)[x];
            if (mean == 0 || ghosts.row(y)[x] == 0) continue;
            // A blurred selection of 200 with a difference of 10 leaves 200 - 80 = 120, and from a
            // difference of 25 on nothing is left.
            weight.row(y)[x] = clampU8(mean - 8 * difference.row(y)[x]);
        }
    }
    return Status::ok;
}

}  // namespace

Status hdrSelectFrames(HdrFrames& run, const HdrAlignment& alignment, const HdrPeople& people,
                       const HdrMasks& masks) {
    ImageMat selected;
    TOV_TRY(selectDark(run, alignment, people, masks, selected));
    ImageMat& dark = run.darkFrame().selectionWeight;
    ImageMat& bright = run.brightFrame().selectionWeight;
    TOV_TRY(matCopyTo(selected, dark));
    if (!clearedMask(bright, selected)) return Status::noMemory;
    // Made from the hard selection before the dark weight is smoothed, so the two weights needn't
    // add up to 255.
    mapPixels(run.pool, bright.plane(), view(selected), [](int m) { return 255 - m; });

    const ImageMat& guide = run.darkFrame().work.y;
    TOV_TRY(GuidedFilter1D_HH(run.pool, guide, dark, {4, 2.0}, dark));
    // The filter spreads weight past the selection. On ghosts outside it this is taken back, or
    // the dark frame would show through there.
    mapPixels(run.pool, dark.plane(), view(dark), view(selected), view(masks.ghostMask),
              [](int weight, int own, int ghost) { return ghost && !own ? 0 : weight; });
    // The wide blur takes the place of the second filter pass, which otherwise smooths the edges
    // left by the step above.
    if (masks.ghostWithHighlights) return blendAtGhosts(run, masks, dark);
    return GuidedFilter1D_HH(run.pool, guide, dark, {4, 2.0}, dark);
}

}  // namespace tov
