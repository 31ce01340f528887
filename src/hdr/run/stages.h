#pragma once

#include "hdr/shot/context.h"

namespace tov {

/// What every frame covers, by how far each has moved as a whole.
void setExtent(KmeExpContext& c, const std::array<HdrShift, 3>& moved, int count, int width, int height);
/// That, what the merging threads read and room for them, and lines for the tone; `out` receives the rows.
Status prepareMerge(KmeExpContext& c, const __tag_PXFR_OFFSCREEN& frame, int count,
                    const __tag_PXFR_OFFSCREEN* out, int toneOption);

}  // namespace tov
