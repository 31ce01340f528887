/*
 * Turns two likelihood maps into a hard skin mask and a soft one. Pixels that pass in both frames
 * seed a segmentation on the dark frame's chroma, whose result counts only near skin found in the
 * bright frame.
 */
#include <algorithm>

#include "hdr/frames/guided_lines.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/masks/frame_people.h"
#include "hdr/masks/lazy_snapping.h"
#include "hdr/masks/skin.h"
#include "mat/map_pixels.h"
#include "mat/masks.h"

namespace tov {
Status hdrSpreadSkin(const HdrFrames& run, HdrPeople& people, ImageMat& bright, ImageMat& dark) {
    maskAboveThreshold(run.pool, bright.plane(), bright.plane(), 128);
    maskAboveThreshold(run.pool, dark.plane(), dark.plane(), 128);
    ImageMat sure;
    // Only gives `sure` its size, as the AND below replaces the copied values.
    TOV_TRY(matCopyTo(bright, sure));
    maskAnd(run.pool, bright.plane(), dark.plane(), sure.plane());
    if (std::any_of(sure.data, sure.data + sure.total(), [](uint8_t m) { return m != 0; })) {
        KME_Dilate_N(dark.plane(), 16);
        const Yuv444& darkFrame = run.darkFrame().work;
        TOV_TRY(lazy_snapping_uvmask(darkFrame.u.plane(), darkFrame.v.plane(), sure.plane(), dark.plane(),
                                     dark.plane()));
        hdrFillOutsideRect(dark.plane(), {2, 2, dark.cols - 2, dark.rows - 2});
    } else {
        // Leaves skinMask empty, while softSkin still gets body and shadows.
        matSetTo(dark, {});  // nothing to spread from
    }
    TOV_TRY(KME_BoxBlur_Byte(run.pool, bright.plane(), 16, BoxGain::twice));
    // Blurred values needn't reach 128 here: 1 is already near enough.
    mapPixels(run.pool, people.skinMask.plane(), bright.plane<const uint8_t>(), dark.plane<const uint8_t>(),
              [](int near, int snapped) { return near && snapped ? 255 : 0; });

    const ImageMat& luma = run.brightFrame().work.y;
    // Copied before body and shadows are added, so that skinMask keeps skin alone.
    TOV_TRY(matCopyTo(people.skinMask, people.softSkin));
    hdrPaintBody(people.firstFace, people.softSkin.plane());
    hdrAddShadows(run.pool, luma.plane(), people.softSkin.plane());
    return GuidedFilter1D_HH(run.pool, luma, people.softSkin, {8, 1.0}, people.softSkin);
}

}  // namespace tov
