// Memory, copies and views of whole images.
#include "tovalin/toolkit/bitmap.h"

#include <algorithm>
#include <cstring>

#include "imgproc/image/layout.h"

namespace {

using tov::Image;
using tov::Samples;

/// Null for formats that this toolkit leaves to others.
const tov::Layout* layoutOf(uint32_t format) {
    switch (format) {
        case TOV_BGR888:
        case TOV_RGB888:
        case TOV_BGRA8888:
        case TOV_ARGB8888:
        case TOV_RGBA8888:
        case TOV_PLANAR8888:
        case TOV_YUYV:
        case TOV_GRAY8:
        case TOV_NV12:
        case TOV_NV21:
        case TOV_I420:
            return tov::layoutOf(format);
        default:
            return nullptr;
    }
}

/// Sets the pitches and gives the size in bytes. An image without pixels takes none.
int32_t layOut(Image* image, int32_t& size) {
    if (!image || image->width < 0 || image->height < 0) return TOV_INVALID;
    if (!layoutOf(image->format)) return TOV_UNSUPPORTED;
    size = tov::layOut(*image, 4);
    // A size that isn't positive is right only for an image without columns or rows. With both
    // present it means that the layout failed.
    return size > 0 || image->width == 0 || image->height == 0 ? TOV_OK : TOV_INVALID;
}

/// With the pitches that 0 stands for.
Image pitched(const Image& image) {
    // An image of an unknown format comes back unchanged, and forRows refuses it afterwards.
    const tov::Layout* const layout = layoutOf(image.format);
    return layout ? withPitches(image, *layout) : image;
}

/// Calls row(plane, y, bytes) for every row of a width x height image.
template <class Row>
int32_t forRows(const Image& image, int32_t width, int32_t height, Row row) {
    const tov::Layout* const layout = layoutOf(image.format);
    if (!layout) return TOV_UNSUPPORTED;
    // Comes before the test of the planes, so an image without columns succeeds even if it has no
    // memory.
    if (width < 1) return TOV_OK;
    // All planes are tested before the first row is handled, so a missing chroma plane can't leave
    // the luma already written.
    for (int p = 0; p < layout->planes; ++p) {
        if (!image.planes[p]) return TOV_INVALID;
    }
    for (int p = 0; p < layout->planes; ++p) {
        const Samples& s = layout->in(p);
        // The layout turns the image's height and width into the rows and bytes of this plane, so
        // padding at the end of a row isn't touched. y has 64 bits because the callers multiply it
        // by the pitch.
        for (int64_t y = 0; y < s.row(height); ++y) row(p, y, static_cast<size_t>(s.rowBytes(width)));
    }
    return TOV_OK;
}

/// Images of four planes come from bitmapAlloc, with zeros.
bool isOnlyAllocated(const Image* image) { return image && image->format == TOV_PLANAR8888; }

}  // namespace

int32_t bitmapGetMemSize(Image* image, int32_t* size) {
    if (!size) return TOV_INVALID;
    *size = 0;
    // Asking for the size also writes the pitches into the image.
    return isOnlyAllocated(image) ? TOV_UNSUPPORTED : layOut(image, *size);
}

int32_t bitmapSetMem(Image* image, uint8_t* buffer, int32_t bufferSize) {
    if (isOnlyAllocated(image)) return TOV_UNSUPPORTED;
    int32_t size = 0;
    if (const int32_t status = layOut(image, size)) return status;
    // The pitches are set by now, even if the buffer is refused here. The planes change only on
    // success.
    if (!buffer || size > bufferSize) return TOV_INVALID;
    tov::placePlanes(*image, buffer);
    return TOV_OK;
}

// Takes one block for all planes. bitmapFree gives planes[0] back as that block, so an image whose
// memory came from bitmapSetMem, or a view from bitmapCropRect, must not go there.
int32_t bitmapAlloc(PlatMemHandle memory, Image* image) {
    int32_t size = 0;
    if (const int32_t status = layOut(image, size)) return status;
    auto* const block = static_cast<uint8_t*>(PlatMemAlloc(memory, size));
    if (!block) return TOV_NO_MEMORY;
    // Few writers of four channels set the fourth.
    if (getPixelFormatByteCnt(image->format) == 4 || isOnlyAllocated(image)) PlatMemSet(block, 0, size);
    tov::placePlanes(*image, block);
    return TOV_OK;
}

void bitmapFree(PlatMemHandle memory, Image* image) {
    if (!image) return;
    PlatMemFree(memory, image->planes[0]);
    // Format, width and height stay, so the same image can go to bitmapAlloc again.
    std::fill_n(image->planes, 4, nullptr);
    std::fill_n(image->pitches, 4, 0);
}

// Writes the same byte into every plane. In the YUV formats that includes the chroma, where 128 is
// neutral, so a value of 0 doesn't give black there.
int32_t bitmapSetValue(const Image* image, uint8_t value) {
    if (!image) return TOV_INVALID;
    if (isOnlyAllocated(image)) return TOV_UNSUPPORTED;
    const Image out = pitched(*image);
    return forRows(out, out.width, out.height, [&](int p, int64_t y, size_t bytes) {
        std::memset(out.planes[p] + y * out.pitches[p], value, bytes);
    });
}

int32_t bitmapCopy(const Image* destination, const Image* source) {
    if (!destination || !source || destination->format != source->format) return TOV_INVALID;
    // Refuses a destination that lacks a plane which the source has. A plane that the format needs
    // and the source lacks is found by forRows, which looks at the source.
    for (int p = 0; p < 4; ++p) {
        if (source->planes[p] && !destination->planes[p]) return TOV_INVALID;
    }
    const Image in = pitched(*source), out = pitched(*destination);
    // The sizes may differ: the part that both images share, counted from the top left, is copied,
    // and the rest of the destination keeps its pixels.
    return forRows(in, std::min(in.width, out.width), std::min(in.height, out.height),
                   [&](int p, int64_t y, size_t bytes) {
                       std::memcpy(out.planes[p] + y * out.pitches[p], in.planes[p] + y * in.pitches[p],
                                   bytes);
                   });
}

int32_t bitmapCropRect(Image* view, const Image* source, const __tag_rect* rect) {
    if (!view || !source || !rect) return TOV_INVALID;
    // A source without memory gives an empty view and success, before the rectangle is looked at.
    if (!source->planes[0]) {
        *view = {};
        return TOV_OK;
    }
    const auto [left, top, right, bottom] = *rect;
    // Right and bottom lie just outside the rectangle, so they may equal the source's size, and a
    // rectangle without area passes.
    if (left < 0 || top < 0 || right < left || bottom < top || right > source->width ||
        bottom > source->height)
        return TOV_INVALID;
    const tov::Layout* const layout = layoutOf(source->format);
    if (!layout) return TOV_UNSUPPORTED;
    *view = pitched(*source);
    view->width = right - left;
    view->height = bottom - top;
    for (int p = 0; p < layout->planes; ++p) {
        if (!view->planes[p]) continue;  // stays missing
        const Samples& s = layout->in(p);
        // Moves by whole rows and pixels, with the sample's own offset taken out again. For
        // TOV_BGR888 with a pitch of 300, left 10 and top 2 give 2 * 300 + 10 * 3 = 630 bytes.
        view->planes[p] += int64_t{s.row(top)} * view->pitches[p] + s.column(left) - s.offset;
    }
    return TOV_OK;
}

int32_t getPixelFormatByteCnt(uint32_t format) {
    const tov::Layout* const layout = layoutOf(format);
    // Unknown formats give 3 instead of an error, and so does TOV_PLANAR8888, which is why
    // bitmapAlloc asks for that one separately.
    return layout && format != TOV_PLANAR8888 ? layout->in(0).step : 3;
}
