// The conversions whose names or arguments don't follow the rule.
#include <algorithm>

#include "imgproc/color/convert.h"
#include "tovalin/toolkit/color.h"

namespace {

using tov::Image;

/// Rows and planes without gaps, one behind the other.
Image packed(const uint8_t* block, uint32_t format, int32_t width, int32_t height) {
    // Image has one pointer type for sources and destinations alike, so the const of a source has
    // to go here.
    auto* const data = const_cast<uint8_t*>(block);
    Image image{format, width, height, {data}, {}};
    const ptrdiff_t luma = static_cast<ptrdiff_t>(width) * height;
    if (format == TOV_YUYV) {
        image.pitches[0] = 2 * width;
    } else if (format == TOV_NV12 || format == TOV_NV21) {
        image.pitches[0] = image.pitches[1] = width;
        image.planes[1] = data + luma;
    } else {
        // Plane 1 is whichever chroma plane comes first in the block; the format decides if that
        // is U or V. In a 4 x 4 block luma fills bytes 0 to 15, and the chroma planes start at 16
        // and 20 with a pitch of 2.
        image.pitches[0] = width;
        image.pitches[1] = image.pitches[2] = width / 2;
        image.planes[1] = data + luma;
        image.planes[2] = data + luma + luma / 4;
    }
    return image;
}

// Wraps both bare blocks as images and converts them. Returns -1 for a null block, -2 for a size
// out of range, and otherwise the status of the conversion.
int32_t convertBlocks(const uint8_t* src, uint32_t from, uint8_t* dst, uint32_t to, int64_t width,
                      int64_t height) {
    if (!src || !dst) return -1;
    // Checked in 64 bits before narrowing. Half of INT32_MAX is the limit because the YUYV pitch
    // is 2 * width.
    if (width < 2 || height < 2 || width > INT32_MAX / 2 || height > INT32_MAX) return -2;
    const auto w = static_cast<int32_t>(width), h = static_cast<int32_t>(height);
    Image source = packed(src, from, w, h), destination = packed(dst, to, w, h);
    // YUYV carries chroma in each of its rows, so an odd height needs no special care there.
    if (from != TOV_YV12 || h % 2 == 0) return tov::convertColor(&source, from, &destination, to);
    // The odd last row has no chroma in the source's block, and takes that of the rows above.
    source.height = destination.height = h - 1;
    // The planes were placed with the full height, so lowering it afterwards leaves the chroma
    // pointers where the blocks have them.
    const int32_t status = tov::convertColor(&source, from, &destination, to);
    if (status == 0) {
        std::copy_n(tov::rowOf(source, 0, h - 1), w, tov::rowOf(destination, 0, h - 1));
        // For h = 5 the conversion fills chroma rows 0 and 1 from four luma rows, and row 2
        // becomes a copy of row 1. The destination block therefore needs room for (h + 1) / 2
        // chroma rows.
        std::copy_n(tov::rowOf(destination, 1, h / 2 - 1), w, tov::rowOf(destination, 1, h / 2));
    }
    return status;
}

}  // namespace

int32_t qcvColorRGB888toBGR888u8_2(const Image* source, const Image* destination) {
    return tov::convertColor(source, TOV_RGB888, destination, TOV_BGR888);
}
int32_t qcvColorYUYVtoNV21u8_v2(const Image* source, const Image* destination) {
    return tov::convertColor(source, TOV_YUYV, destination, TOV_NV21);
}
int32_t qcvColorYUYVtoI420u8_2(const Image* source, const Image* destination) {
    return tov::convertColor(source, TOV_YUYV, destination, TOV_I420);
}
int32_t qcvColorYV12toNV21u8_2(const Image* source, const Image* destination) {
    return tov::convertColor(source, TOV_YV12, destination, TOV_NV21);
}
// Goes through convertChecked, unlike the other conversions in this group.
int32_t qcvColorYUYVtoNV12u8_v2(const Image* source, const Image* destination) {
    return tov::convertChecked(source, TOV_YUYV, destination, TOV_NV12);
}

int32_t qcvColorYUYVtoNV21u8(const uint8_t* source, uint8_t* destination, int32_t width, int32_t height) {
    return convertBlocks(source, TOV_YUYV, destination, TOV_NV21, width, height);
}
int32_t qcvColorYUYVtoNV12u8(const uint8_t* source, uint8_t* destination, int32_t width, int32_t height) {
    return convertBlocks(source, TOV_YUYV, destination, TOV_NV12, width, height);
}
int32_t qcvColorYUYVtoI420u8(const uint8_t* source, uint8_t* destination, int32_t width, int32_t height) {
    return convertBlocks(source, TOV_YUYV, destination, TOV_I420, width, height);
}
int32_t qcvColorYV12toNV21u8(const uint8_t* source, uint8_t* destination, int64_t width, int64_t height) {
    return convertBlocks(source, TOV_YV12, destination, TOV_NV21, width, height);
}

// Builds its images itself, since packed() would lay out RGB as three planes. Sizes from 1 x 1 on
// are accepted, as no chroma is shared between pixels.
int32_t qcvColorRGB888toBGR888u8(const uint8_t* source, uint8_t* destination, int64_t width, int64_t height) {
    if (!source || !destination) return -1;
    // Keeps the pitch of 3 * w within an int.
    if (width < 1 || height < 1 || width > INT32_MAX / 3 || height > INT32_MAX) return -2;
    const auto w = static_cast<int32_t>(width), h = static_cast<int32_t>(height);
    const Image from{TOV_RGB888, w, h, {const_cast<uint8_t*>(source)}, {3 * w}};
    const Image to{TOV_BGR888, w, h, {destination}, {3 * w}};
    return tov::convertColor(&from, TOV_RGB888, &to, TOV_BGR888);
}
