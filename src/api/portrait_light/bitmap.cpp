// Memory, copies and views of whole images.
#include "tovalin/bitmap.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "base/numeric.h"

namespace {

using Image = __tag_PXFR_OFFSCREEN;

/// One plane of an image as this toolkit lays it out.
struct PlaneLayout {
    int64_t rowBytes, rows;  ///< what copies and fills write
    int64_t pitch, room;     ///< what is allocated: bytes in a row, and rows
};

struct Layout {
    int planes = 0;  ///< 0 for formats without a layout
    PlaneLayout plane[4] = {};

    int64_t size() const {
        int64_t bytes = 0;
        for (const PlaneLayout& p : plane) bytes += p.pitch * p.room;
        return bytes;
    }
};

bool hasPairs(uint32_t format) { return format == TOV_NV12 || format == TOV_NV21; }

Layout layoutOf(uint32_t format, int64_t width, int64_t height) {
    const auto full = [&](int64_t rowBytes) {
        return PlaneLayout{rowBytes, height, tov::roundUp<int64_t>(rowBytes, 4), height};
    };
    switch (format) {
        case TOV_BGR888:
        case TOV_RGB888:
            return {1, {full(3 * width)}};
        case TOV_BGRA8888:
        case TOV_ARGB8888:
        case TOV_RGBA8888:
            return {1, {full(4 * width)}};
        case TOV_YUYV:
            return {1, {full(2 * width)}};
        case TOV_GRAY8:
            return {1, {full(width)}};
        case TOV_PLANAR8888:
            return {4, {full(width), full(width), full(width), full(width)}};
        case TOV_NV12:
        case TOV_NV21: {
            const PlaneLayout luma = full(width);
            return {2, {luma, {width, height / 2, luma.pitch, (height + 1) / 2}}};
        }
        case TOV_I420: {
            const PlaneLayout chroma{width / 2, height / 2, tov::roundUp<int64_t>((width + 1) / 2, 4),
                                     (height + 1) / 2};
            return {3, {full(width), chroma, chroma}};
        }
        default:
            return {};
    }
}

/// Sets the pitches and gives the size in bytes.
int32_t layOut(Image* image, int64_t& size) {
    if (!image || image->width < 0 || image->height < 0) return TOV_INVALID;
    const Layout layout = layoutOf(image->format, image->width, image->height);
    if (layout.planes == 0) return TOV_UNSUPPORTED;
    constexpr int64_t most = std::numeric_limits<int32_t>::max();
    if (int64_t{image->width} * image->height > most) return TOV_INVALID;  // the size may not fit 64 bits
    size = layout.size();
    if (size > most) return TOV_INVALID;
    for (int p = 0; p < layout.planes; ++p) image->pitches[p] = static_cast<int32_t>(layout.plane[p].pitch);
    return TOV_OK;
}

void placePlanes(Image& image, uint8_t* block) {
    const Layout layout = layoutOf(image.format, image.width, image.height);
    for (int p = 0; p < layout.planes; block += layout.plane[p].pitch * layout.plane[p].room, ++p)
        image.planes[p] = block;
}

/// Calls row(plane, y, bytes) for every row of a width x height image.
template <class Row>
int32_t forRows(const Image& image, int32_t width, int32_t height, Row row) {
    const Layout layout = layoutOf(image.format, width, height);
    if (layout.planes == 0) return TOV_UNSUPPORTED;
    if (width < 1) return TOV_OK;
    for (int p = 0; p < layout.planes; ++p) {
        if (!image.planes[p]) return TOV_INVALID;
    }
    for (int p = 0; p < layout.planes; ++p) {
        for (int64_t y = 0; y < layout.plane[p].rows; ++y)
            row(p, y, static_cast<size_t>(layout.plane[p].rowBytes));
    }
    return TOV_OK;
}

}  // namespace

int32_t bitmapGetMemSize(Image* image, int32_t* size) {
    if (!size) return TOV_INVALID;
    int64_t bytes = 0;
    const int32_t status = layOut(image, bytes);
    *size = status == TOV_OK ? static_cast<int32_t>(bytes) : 0;
    return status;
}

int32_t bitmapSetMem(Image* image, uint8_t* buffer, int32_t bufferSize) {
    int64_t size = 0;
    if (const int32_t status = layOut(image, size)) return status;
    if (!buffer || size > bufferSize) return TOV_INVALID;
    placePlanes(*image, buffer);
    return TOV_OK;
}

int32_t bitmapAlloc(PlatMemHandle memory, Image* image) {
    int64_t size = 0;
    if (const int32_t status = layOut(image, size)) return status;
    auto* const block = static_cast<uint8_t*>(PlatMemAlloc(memory, size));
    if (!block) return TOV_NO_MEMORY;
    // Few writers of four channels set the fourth.
    if (getPixelFormatByteCnt(image->format) == 4 || image->format == TOV_PLANAR8888)
        PlatMemSet(block, 0, size);
    placePlanes(*image, block);
    return TOV_OK;
}

void bitmapFree(PlatMemHandle memory, Image* image) {
    if (!image) return;
    PlatMemFree(memory, image->planes[0]);
    std::fill_n(image->planes, 4, nullptr);
    std::fill_n(image->pitches, 4, 0);
}

int32_t bitmapSetValue(const Image* image, uint8_t value) {
    if (!image) return TOV_INVALID;
    return forRows(*image, image->width, image->height, [=](int p, int64_t y, size_t bytes) {
        std::memset(image->planes[p] + y * image->pitches[p], value, bytes);
    });
}

int32_t bitmapCopy(const Image* destination, const Image* source) {
    if (!destination || !source || destination->format != source->format) return TOV_INVALID;
    for (int p = 0; p < 4; ++p) {
        if (source->planes[p] && !destination->planes[p]) return TOV_INVALID;
    }
    return forRows(*source, std::min(source->width, destination->width),
                   std::min(source->height, destination->height), [=](int p, int64_t y, size_t bytes) {
                       std::memcpy(destination->planes[p] + y * destination->pitches[p],
                                   source->planes[p] + y * source->pitches[p], bytes);
                   });
}

int32_t bitmapCropRect(Image* view, const Image* source, const __tag_rect* rect) {
    if (!view || !source || !rect) return TOV_INVALID;
    if (!source->planes[0]) {
        *view = {};
        return TOV_OK;
    }
    const auto [left, top, right, bottom] = *rect;
    if (left < 0 || top < 0 || right < left || bottom < top || right > source->width ||
        bottom > source->height)
        return TOV_INVALID;
    // What lies before the corner has the layout of an image that ends there.
    const Layout before = layoutOf(source->format, left, top);
    if (before.planes == 0) return TOV_UNSUPPORTED;
    *view = *source;
    view->width = right - left;
    view->height = bottom - top;
    for (int p = 0; p < before.planes; ++p) {
        int64_t x = before.plane[p].rowBytes;
        if (p == 1 && hasPairs(source->format)) x = x / 2 * 2;
        view->planes[p] += before.plane[p].rows * view->pitches[p] + x;
    }
    return TOV_OK;
}

int32_t getPixelFormatByteCnt(uint32_t format) {
    const Layout one = layoutOf(format, 1, 1);
    return one.planes == 0 || format == TOV_PLANAR8888 ? 3 : static_cast<int32_t>(one.plane[0].rowBytes);
}
