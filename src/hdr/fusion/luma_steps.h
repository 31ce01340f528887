// What hdrFuseLuma does one after the other, from the mixture of both frames to the finished luma.
#pragma once

#include "hdr/frames/two_frame_run.h"

namespace tov {

/// Spreads `fusedLuma16`, in 1/16 levels, over the range that the picture needs, and brings what was middle
/// grey in the bright frame back to it. Leaves 10-bit levels, as all that follows takes them.
Status hdrStretchRange(const HdrFrames& run, const HdrPeople& people, HdrFusion& fusion);

/// The caller's brightness and contrast.
void hdrApplyCurves(const HdrFrames& run, HdrFusion& fusion);

/// Brightens the shadows place by place: `fusedLuma16` becomes `fused.y`.
Status hdrFillShadows(const HdrFrames& run, HdrFusion& fusion);

/// Gives skin the light that it has in the bright frame.
Status hdrProtectSkin(const HdrFrames& run, const HdrPeople& people, const HdrMasks& masks,
                      HdrFusion& fusion);

/// out(v) = v^gamma, turned by half a turn: above 1 it brightens. Black takes a straight line instead of the
/// curve's end. `top` is the highest level, 2^n - 1.
int hdrLiftedLevel(int level, int top, double gamma);

}  // namespace tov
