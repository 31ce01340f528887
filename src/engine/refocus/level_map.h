// From depth and focus to the blur level of every pixel, and to the weights with which the blur gathers them.
// One of the three stages runs for each rendering, by the refocus method; all read depthNorm.
//
// Each stage fills blurLevelMap (1 at the focus, growing away from it), the four blur levels,
// maxBlurLevelByte and gatherWeights, and with subjectRefined also subjectWeight and refinedArea.
//
// The kernels must stand. `focus` is a value of depthNorm. Fails without memory; the maps are then partly
// written.
#pragma once

#include "engine/refocus/refocus_object.h"

namespace tov {

/// Refocus methods other than 1 and 2. Also fills kernelMixMap where the blur reads it.
Status buildBlurMapDefault(RefocusObject& refocus, uint8_t focus);
/// Method 1. The same, and lightGains.
Status buildBlurMapDS(RefocusObject& refocus, uint8_t focus);
/// Method 2. Also fills lightGains.
Status buildBlurMapTP(RefocusObject& refocus, uint8_t focus);

/// The part that all share, which needs no kernels but lumaKernelSize. `focusWeights` (127 at and before the
/// focus, 0 far behind it; smoothed) and `sharpness` (127 minus the level, at least 1) have the size of
/// blurLevelMap.
Status buildBlurLevelMap(RefocusObject& refocus, uint8_t focus, Plane<uint8_t> focusWeights,
                         Plane<uint8_t> sharpness);

/// Whether a mask has more than `minPixels` set pixels in more than `minRegions` regions of at least 10.
/// Gives every region of 255 the value 128.
Status maskAreaExtent(Plane<uint8_t> mask, int minPixels, int minRegions, int& pixels, int& regions,
                      bool& exceeds);

}  // namespace tov
