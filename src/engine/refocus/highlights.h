// Paints the discs into which bright points turn when they are out of focus.
#pragma once

#include "engine/refocus/refocus_object.h"

namespace tov {

/// Paints every pixel whose gain in lightGains is at least 2 with the kernel image of its blur level over
/// blurLuma and blurChroma. Overlapping discs cover each other like panes, they don't add up.
Status renderHighlights(RefocusObject& refocus);

}  // namespace tov
