// The motion of a whole frame, from corners that were found again in it.
#pragma once

#include <optional>
#include <span>

#include "hdr/align/fit_motion.h"

namespace tov {

/// What a hand has moved between the reference and a frame. Nothing when the matches contradict every such
/// motion.
///
/// Scenes with few corners, or with all of them on the horizon, allow no perspective: they get the shift that
/// most matches share, or none. Nor does a camera on a tripod get one. Corners are only found to a tenth of a
/// pixel, of which a perspective would make several pixels of the whole frame near its edges.
std::optional<Perspective> commonMotion(std::span<const FrameMatch> matches, int width, int height);

}  // namespace tov
