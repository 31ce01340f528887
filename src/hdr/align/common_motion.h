// The motion of a whole frame, from corners that were found again in it.
#pragma once

#include <optional>
#include <span>

#include "hdr/align/fit_motion.h"

namespace tov {

/// `perspective`, or a turn, a shift or no motion at all when these explain the matches about as well.
/// Corners are only found to a tenth of a pixel, of which a perspective makes many pixels of the whole frame
/// where it has none. Without one, the shift that most matches share, or none.
Perspective simplestMotion(std::span<const FrameMatch> matches,
                           const std::optional<Perspective>& perspective);

/// What a hand has moved between the reference and a frame. Nothing when the matches contradict every such
/// motion. Scenes with few corners, or with all of them on the horizon, allow no perspective.
std::optional<Perspective> commonMotion(std::span<const FrameMatch> matches, int width, int height);

}  // namespace tov
