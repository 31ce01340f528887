// The frames of a shot as one picture of linear light, for hosts that set the tone themselves.
#pragma once

#include "hdr/many/context.h"

namespace tov {

/// Rows of 14 bits in `mergedLight`, where white of the darkest frame is 16380, with the weights of the run.
/// The context's merged rows point there; chroma lies around 8192 in the layout's own order.
Status mergeLight(KmeExpContext& context, const __tag_PXFR_OFFSCREEN* frames);

}  // namespace tov
