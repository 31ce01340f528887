// The only step of a run over many frames at full size: draws what was decided at an eighth of it over the
// reference, and brings in the other frames where they show more.
#pragma once

#include "hdr/many/context.h"

namespace tov {

/// `out` may be the reference frame itself. Every layout with 8-bit chroma for two columns. Rows are reported
/// to `progress`, which returns false to end the run; it may be called from any thread.
Status drawPicture(KmeExpContext& context, const __tag_PXFR_OFFSCREEN* frames,
                   const __tag_PXFR_OFFSCREEN& out);

}  // namespace tov
