// Keeps faces and people sharp along their real outlines, which the depth map knows only roughly.
#pragma once

#include "engine/refocus/refocus_object.h"

namespace tov {

/// For every face in focus, fills subjectWeight around it with how much a pixel belongs to the person (255:
/// keep it sharp), edged by the picture, and sets refinedArea there; both are 0 elsewhere. Inside these
/// windows the levels, a map of subjectWeight's size, are widened and smoothed. With a segMask the person's
/// silhouette counts too.
///
/// Sets faceRefinedFlag when a face was handled with a segMask. Fails without memory.
Status refineBlurMapGF(RefocusObject& refocus, Plane<uint8_t> levels);
// The refocus method and the segMask make the difference.
inline constexpr auto &refineBlurMapGF2 = refineBlurMapGF, &refineBlurMapGF3 = refineBlurMapGF,
                      &refineBlurMapGF4 = refineBlurMapGF;

}  // namespace tov
