// The small image on which a face is looked at again, 29 pixels wide in its middle.
#pragma once

#include "face/engine.h"

namespace tov {

/// Shows the working image around (cx, cy), `scale` of its pixels for one; black where it ends.
void showOnCanvas(const FaceCanvas& canvas, Plane<const uint8_t> work, int cx, int cy, float scale);
/// Shows a face of the caller's image; false for a face without size.
bool showRegionOnCanvas(const FaceCanvas& canvas, const SourceImage& image, const __tag_rect& face);

}  // namespace tov
