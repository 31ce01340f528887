// Parts of frames, smaller by whole factors, as planes of Y, U and V.
#pragma once

#include "base/status.h"
#include "imgproc/image/layout.h"
#include "tovalin/toolkit/hdr_images.h"

namespace tov {

/// Its sides are multiples of what was asked for; 0 when there is nothing left.
struct FramePart {
    int left = 0, top = 0, width = 0, height = 0;

    /// Refuses a part that leaves the frame. Without a part, the whole frame.
    Status cut(const __tag_PXFR_OFFSCREEN* source, const __tag_rect* part, int unit);
};

/// Where a result goes. Its format isn't looked at.
inline Image threePlanes(const Image& image) { return withPitches(image, *layoutOf(TOV_I444)); }

/// Cuts to multiples of 2 * factor. Refuses planes without room for the result.
Status cutFor(const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* planes, const __tag_rect* part,
              int factor, FramePart& cut);

enum class BayerOutput { brightness, colour };

/// Each 8 x 8 block of a mosaic becomes a pixel, with white balanced over the whole part.
Status scaleBayer(const __tag_PXFR_OFFSCREEN& source, const __tag_PXFR_OFFSCREEN& planes,
                  const FramePart& part, BayerOutput output, BayerBlockStats& stats);

}  // namespace tov
