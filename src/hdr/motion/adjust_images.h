#pragma once

#include "hdr/shot/context.h"

namespace tov {

/// How the light and the colours of blocks differ between frames.
Status adjustImages(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* frames);

}  // namespace tov
