// What is left of the corners' motion once a frame has been moved as a whole.
#pragma once

#include "hdr/align/perspective.h"
#include "hdr/many/context.h"

namespace tov {

/// Fills the frame's `residuals` after `track` was matched with it and `model` fitted. Whoever aligns a frame
/// calls this: the search for ghosts reads them.
void keepResiduals(ShotAlignment& alignment, size_t frame, const Perspective& model);

}  // namespace tov
