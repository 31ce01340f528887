// Finishes a picture that was merged as a whole, in two halves that may run side by side.
#pragma once

#include "hdr/shot/context.h"

namespace tov {

/// Makes the map of gains from the merged rows, and the table for them.
Status prepareTone(KmeExpContext* context, const __tag_PXFR_OFFSCREEN& out, int strength);

enum class ToneHalf { upper, lower };  ///< they meet at `toneSplitRow`
Status toneHalf(KmeExpContext* context, const __tag_PXFR_OFFSCREEN& out, ToneHalf half,
                KmeProgressCallback callback, void* userData);

}  // namespace tov
