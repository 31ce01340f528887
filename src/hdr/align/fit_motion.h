// Finds the one motion that explains most matches, whatever the others say.
#pragma once

#include <optional>
#include <span>

#include "hdr/align/perspective.h"
#include "hdr/align/robust_fit.h"

namespace tov {

inline constexpr size_t kMostMatches = 128;

/// Tries models from five random matches each and fits the best one to everything that it explains to within
/// one pixel. The random numbers are always the same.
///
/// Only near-rigid motions count: the picture's scale changes by less than 5 % and its edges turn by less
/// than 4 degrees anywhere in a frame of width x height. Nothing when too few matches agree: a third of them,
/// or six of at most 20. At most kMostMatches are looked at.
std::optional<Perspective> KME_RansacPerspective(std::span<const FrameMatch> matches, int width, int height);

}  // namespace tov
