// Other forms of refineBlurMapGF, which keeps people sharp along their real outlines. `levels` and what is
// filled are as there.
#pragma once

#include <span>

#include "engine/refocus/refocus_object.h"

namespace tov {

/// For callers who know where the person is: all faces in focus share the window personRect, and the
/// silhouette personMask that fits it. If the silhouette agrees with the levels, their outline isn't doubted
/// any more. Sets faceRefinedFlag. Invalid: a window that isn't inside the map, or none.
Status refineBlurMapGFb(RefocusObject& refocus, Plane<uint8_t> levels);
inline constexpr auto& refineBlurMapGF2b = refineBlurMapGFb;  ///< the refocus method makes the difference

/// For pictures with a segMask and more to keep sharp than faces: each of `others`, rectangles of the map,
/// that is in focus is refined as well, with a wider look at the picture. Always smooths the levels around.
Status refineBlurMapGF3b(RefocusObject& refocus, std::span<const __tag_rect> others, Plane<uint8_t> levels);
inline constexpr auto& refineBlurMapGF4b = refineBlurMapGF3b;

}  // namespace tov
