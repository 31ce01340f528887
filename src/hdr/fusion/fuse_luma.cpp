/*
 * Fuses both frames' luma into `fusedLuma16` with weights chosen per pixel, then runs the tone
 * steps, which leave 8-bit levels in `fused.y`. The order matters: the range is stretched and the
 * curves applied before the shadows are filled, and skin is protected last, where there are faces.
 * The first failure ends the chain and is returned.
 */
#include <algorithm>

#include "hdr/fusion/fusion.h"
#include "hdr/fusion/luma_steps.h"
#include "hdr/fusion/pyramid_fusion.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

struct Weights {
    int bright, dark;
};

/// Blown-out places want the dark frame, moved things the bright one; where there is neither, skin does.
Weights weigh(int saturation, int ghost, int skin, Weights usual) {
    if (saturation == 0 && ghost == 0) {
        if (skin == 0) return usual;
        // Skin 20 with a usual bright weight of 50 gives 80 and 48; above 32 the bright frame has
        // it all. The maximum keeps weak skin from lowering the bright weight.
        const int bright = skin > 32 ? 128 : std::max(4 * skin, usual.bright);
        return {bright, std::max(128 - bright, 0)};
    }
    // The stronger mask's frame gets twice its value, the other frame half of the weaker one; a
    // tie goes to the dark frame. Saturation 100 and ghost 40 give bright 20 and dark 200.
    if (saturation >= ghost) return {ghost >> 1, std::min(2 * saturation, 255)};
    return {std::min(2 * ghost, 255), saturation >> 1};
}

Status mixFrames(const HdrFrames& run, const HdrPeople& people, const HdrMasks& masks, HdrFusion& fusion) {
    const int rows = run.workHeight, cols = run.workWidth;
    const HdrFrame &bright = run.brightFrame(), &dark = run.darkFrame();
    ImageMat brightWeight, darkWeight;
    if (!matTryCreate(brightWeight, rows, cols, kU8) || !matTryCreate(darkWeight, rows, cols, kU8) ||
        !matTryCreate(fusion.fusedLuma16, rows, cols, kS16)) {
        return Status::noMemory;
    }
    forEachRow(run.pool, rows, [&](int y) {
        for (int x = 0; x < cols; ++x) {
            const Weights w =
                weigh(masks.saturationWeight.row(y)[x], masks.ghostWeight.row(y)[x],
                      people.softSkin.row(y)[x], {bright.blendWeight.row(y)[x], dark.blendWeight.row(y)[x]});
            brightWeight.row(y)[x] = static_cast<uint8_t>(w.bright);
            darkWeight.row(y)[x] = static_cast<uint8_t>(w.dark);
        }
    });
    return hdrPyramidFusion(run.pool, {dark.work.y.plane(), darkWeight.plane()},
                            {bright.work.y.plane(), brightWeight.plane()},
                            fusion.fusedLuma16.plane<int16_t>());
}

}  // namespace

Status hdrFuseLuma(const HdrFrames& run, const HdrPeople& people, const HdrMasks& masks, HdrFusion& fusion) {
    if (!fusion.fused.create(run.workWidth, run.workHeight)) return Status::noMemory;
    TOV_TRY(mixFrames(run, people, masks, fusion));
    TOV_TRY(hdrStretchRange(run, people, fusion));
    hdrApplyCurves(run, fusion);
    TOV_TRY(hdrFillShadows(run, fusion));
    return people.faceCount > 0 ? hdrProtectSkin(run, people, masks, fusion) : Status::ok;
}

}  // namespace tov
