// Takes the frames of a shot into a context: reduces, measures, orders and aligns them.
#pragma once

#include "hdr/many/context.h"

namespace tov {

/// Two or three frames of one size and layout. Everything that an earlier shot left is thrown away first.
Status registerFrames(KmeExpContext& context, const __tag_PXFR_OFFSCREEN* frames, int count);

/// Moves the reduced frame of a role onto the reference, and keeps how it moved. A frame that can't be
/// aligned is marked in `misaligned`; that is no failure.
Status alignReduced(KmeExpContext& context, HdrRole role);

}  // namespace tov
