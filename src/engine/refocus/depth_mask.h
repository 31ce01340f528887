// The normalised depth that refocus works with, and the blur levels as a mask for callers who blur the
// picture themselves.
#pragma once

#include "engine/refocus/refocus_object.h"

namespace tov {

/// Fills depthNorm: the depth map's values without 5 % at each end, stretched to 112 ... 240, or to 48 ...
/// 240 with a dofRangeChange. Smaller stays nearer. Also fills depthStretchGain and, unless `referenceScale`
/// is 0, depthToLevelGain. Fails without memory only.
Status normalizeDepthRange(RefocusObject& refocus, const ImageMat& depth, int referenceScale);

/// The same, and where `focusDepth`, a value of the depth map, comes to lie: 0 to 255. A negative one is
/// returned as it is.
Status normalizeDepthRangeForFocus(RefocusObject& refocus, const ImageMat& depth, int referenceScale,
                                   int focusDepth, int& focus);

/// Fills blurLevelMap after prepareDepthMaskInput and normalizeDepthRange. `kernelSize` says how finely the
/// levels are told apart; an even one counts as the next odd one, and the least is 3.
Status buildDepthMask(RefocusObject& refocus, uint8_t focus, int kernelSize);

/// Brings blurLevelMap to the size of `mask`. Pixels up to `threshold` are in focus.
Status resampleDepthMask(const RefocusObject& refocus, QcvParallelPool* pool, Plane<uint8_t> mask,
                         int& threshold);

/// A simpler mask for low light, straight from depthNorm: one pixel of the mask for each of the depth, as far
/// as both reach.
void buildDepthMaskForNlx(RefocusObject& refocus, Plane<uint8_t> mask, uint8_t focus);

/// Whether the depth map is flat, that is without edges; looks at every second row and column.
bool depthMaskIsEmpty(const RefocusObject& refocus);

/// The level up to which a pixel of blurLevelMap counts as in focus.
int refocusDepthMaskThreshold(const RefocusObject& refocus);

}  // namespace tov
