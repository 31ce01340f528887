// The first check of a request's images.
#pragma once

#include "imgproc/image/layout.h"

namespace tov {

/// Whether all pixels are there that the format and the size ask for. Formats that no request takes aren't
/// judged: they are refused by name.
inline bool isWhole(const __tag_PXFR_OFFSCREEN& image) {
    Plane<uint8_t> planes[4];
    const bool taken = isNv12OrNv21(image) || image.format == TOV_BGR888 || image.format == TOV_RGB888;
    return !taken || planesOf(image, planes) == Status::ok;
}

}  // namespace tov
