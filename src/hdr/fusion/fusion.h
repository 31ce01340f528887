// Makes one picture of two aligned frames: the shadows of the bright one, the highlights of the dark one.
//
//     hdrPrepareLuma -> (masks) -> hdrFuseLuma -> hdrFitModels and hdrFuseChroma, side by side -> hdrCompose
//
// All but the last decide at working size. What they decide is written down as functions of the frames' own
// pixels, which hdrCompose then applies at full size. They read the frames that hdrAlign leaves, and write
// each frame's weights and offsets and the records that their arguments name. Working frames have at least 2
// x 2 pixels.
#pragma once

#include "hdr/frames/two_frame_run.h"

namespace tov {

/// Both frames' `blendWeight`, and `highlightLevel`; gives `matched` the bright frame's local brightness.
/// The masks need the last two.
Status hdrPrepareLuma(HdrFrames& run, HdrAlignment& alignment, HdrMasks& masks);

/// Fuses the frames' luma and gives it its tone: `fused.y`. Needs every mask, and the portrait and skin masks
/// in their full size, empty or not.
Status hdrFuseLuma(const HdrFrames& run, const HdrPeople& people, const HdrMasks& masks, HdrFusion& fusion);

/// `slope`, `offset` and the luma of the bright frame's `offset` image, from `fused.y`.
Status hdrFitModels(HdrFrames& run, HdrFusion& fusion);

/// `fused.u`, `fused.v`, and the chroma of both frames' `offset` images. Shares nothing that hdrFitModels
/// writes, so that both can run at once.
Status hdrFuseChroma(HdrFrames& run, const HdrMasks& masks, HdrFusion& fusion);

/// The output, from the bright input and the dark one as hdrWarpDark left it. `output` has the size and
/// format of the inputs, and may be the bright one or the pixels of `warped`. Invalid: any other size or
/// format.
Status hdrCompose(const HdrFrames& run, const HdrWarped& warped, const HdrFusion& fusion,
                  const __tag_PXFR_OFFSCREEN& output);

}  // namespace tov
