/*
 * Brightens the fused 10-bit luma and writes it to `fused.y` in 8 bits. A gain per pixel comes
 * from the luma itself, is weakened around harsh edges between the two frames, and then picks a
 * factor from a table. Levels are turned to light, multiplied and turned back. `fusedLuma16` has
 * to be finished before, as it gives both the gain and the levels.
 */
#include <algorithm>

#include "base/numeric.h"
#include "hdr/frames/light_tables.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/fusion/local_gain.h"
#include "hdr/fusion/luma_steps.h"
#include "imgproc/parallel/bands.h"
#include "mat/map_pixels.h"

namespace tov {
namespace {

Status findGain(const HdrFrames& run, const HdrFusion& fusion, ImageMat& gain) {
    const ImageMat& luma = fusion.fusedLuma16;
    ImageMat light;
    if (!matTryCreate(light, luma.rows, luma.cols, kU16) || !matTryCreate(gain, luma.rows, luma.cols, kS16)) {
        return Status::noMemory;
    }
    mapPixels(run.pool, light.plane<uint16_t>(), luma.plane<int16_t>(),
              [](int16_t v) { return KME_Degamma_Table10[v]; });
    return hdrLogGain(run.pool, light.plane<const uint16_t>(), gain.plane<int16_t>());
}

/// Where white of the bright frame borders on black of the dark one: full gain would draw a halo there.
Status findHarshEdges(const HdrFrames& run, ImageMat& harsh) {
    const ImageMat &bright = run.brightFrame().work.y, &dark = run.darkFrame().work.y;
    ImageMat black;
    if (!matTryCreate(harsh, bright.rows, bright.cols, kU8) ||
        !matTryCreate(black, bright.rows, bright.cols, kU8)) {
        return Status::noMemory;
    }
    const Plane<uint8_t> mask = harsh.plane();
    mapPixels(run.pool, mask, bright.plane(), [](int l) { return l > 249 ? 255 : 0; });
    mapPixels(run.pool, black.plane(), dark.plane(), [](int s) { return s < 17 ? 255 : 0; });
    for (const Plane<uint8_t>& side : {mask, black.plane()}) {
        // Eroding first drops specks, so that they don't grow into areas; the dilation by 8 then
        // lets the two sides overlap where they lie close together.
        KME_Erode_N(side, 1);
        KME_Dilate_N(side, 8);
    }
    mapPixels(run.pool, mask, mask, black.plane(), [](int a, int b) { return a & b; });
    KME_Dilate_N(mask, 16);
    return KME_BoxBlur_Byte(run.pool, mask, 8, BoxGain::twice);
}

// `harsh` is 0 to 255 and moves a gain below 1024 towards its square over 1024; a gain below 0
// moves towards 0, and one from 1024 up stays. Gain 512 at harsh 128: the weak gain is 256, the
// result 384.
int weaken(int gain, int harsh) {
    const int weak = gain <= 0 ? 0 : gain < 1024 ? gain * gain / 1024 : gain;
    return harsh == 0 ? gain : (weak * harsh + (256 - harsh) * gain + 128) >> 8;
}

/// `level` has 10 bits, `factor` is in 1/1024; the result has 8 bits.
int light(int level, int factor) {
    const int lit = KME_Degamma_Table10[level] * factor >> 10;
    return KME_Gamma_Table8[std::min(lit, 4095)];
}

/// The same, but highlights that would get darker stay as they are.
int lightButKeepHighlights(int level, int factor) {
    const int lit = light(level, factor);
    if (factor >= 1024 || level < 4 * 193) return lit;
    const int own = level >> 2;
    // The two weights add up to 64, and the level's own part grows from 1 at 193 to 63 at 255.
    // Level 896 has own 224: with lit 200, half of each gives 212.
    return ((256 - own) * lit + (own - 192) * own + 32) >> 6;
}

}  // namespace

Status hdrFillShadows(const HdrFrames& run, HdrFusion& fusion) {
    ImageMat gain, harsh, careful;
    TOV_TRY(findGain(run, fusion, gain));
    TOV_TRY(findHarshEdges(run, harsh));
    TOV_TRY(matCopyTo(run.brightFrame().selectionWeight, careful));
    TOV_TRY(KME_BoxBlur_Byte(run.pool, careful.plane(), 16));

    // What the output takes from the bright frame needs less.
    const Buf<uint16_t> full = hdrFillLight(run.param.lToneLength);
    // Taking the maximum first stops the length at 0: 40 gives 25, and 10 gives 0.
    const Buf<uint16_t> less = hdrFillLight(std::max<int64_t>(run.param.lToneLength, 15) - 15);
    if (!full || !less) return Status::noMemory;
    forEachRow(run.pool, run.workHeight, [&](int y) {
        const auto *const levels = fusion.fusedLuma16.row<int16_t>(y), *const gains = gain.row<int16_t>(y);
        for (int x = 0; x < run.workWidth; ++x) {
            // A negative gain wraps into the upper half of the 16-bit index: -1 reads entry 65535.
            const auto g = static_cast<uint16_t>(weaken(gains[x], harsh.row(y)[x]));
            const int share = careful.row(y)[x];
            const int usual = lightButKeepHighlights(levels[x], full[g]);
            const int protectedLight = light(levels[x], less[g]);
            fusion.fused.y.row(y)[x] = clampU8(((256 - share) * usual + share * protectedLight + 128) >> 8);
        }
    });
    return Status::ok;
}

}  // namespace tov
