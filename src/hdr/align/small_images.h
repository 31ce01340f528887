// The images of tovalin/toolkit/hdr_alignment.h as planes.
#pragma once

#include "base/plane.h"
#include "tovalin/toolkit/hdr_alignment.h"

namespace tov {

inline Plane<uint8_t> planeOf(const KmeImageU8& i) { return {i.data, i.width, i.height, i.pitch}; }
inline Plane<int8_t> planeOf(const KmeImageS8& i) { return {i.data, i.width, i.height, i.pitch}; }
inline Plane<int32_t> planeOf(const KmeImageS32& i) {
    return {i.data, i.width, i.height, ptrdiff_t{i.width} * 4};
}

/// Plane 0 of an image whose pixels or luma are bytes; null for one that can't be read.
inline Plane<const uint8_t> grayPlane(const __tag_PXFR_OFFSCREEN* image) {
    if (!image || !image->planes[0] || image->width < 1 || image->height < 1) return {};
    const int pitch = image->pitches[0] ? image->pitches[0] : image->width;
    if (pitch < image->width) return {};
    return {image->planes[0], image->width, image->height, pitch};
}

}  // namespace tov
