// The first stage of a merge into light.
#pragma once

#include "hdr/motion/progress.h"
#include "hdr/shot/context.h"

namespace tov {

/// Measures two or three frames at their full size, puts them in order, and finds how they have moved.
Status measureShot(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* frames, int count,
                   const HostProgress& progress);

}  // namespace tov
