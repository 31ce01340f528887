/*
 * Creates, copies, converts and releases images, masks, blocks, histograms and face lists. Buffers
 * come from the platform allocator through one helper and must be returned with the memory handle
 * they were taken with. Release functions clear the pointers they free. Conversions between mask
 * and image types hand over the same pixels without copying, so just one of the two objects may
 * release them. Some functions that run out of memory leave a partly filled object, which its
 * release function can take apart.
 */
#include "tovalin/toolkit/skin_objects.h"

#include <algorithm>
#include <cstddef>

#include "skin/toolkit/chroma_layout.h"

namespace {

using tov::skin::Layout;
using tov::skin::layoutOf;
using tov::skin::PlaneSize;

// Rounds up to a multiple of four: 5 becomes 8 and 8 stays. The result must fit 32 bits.
int32_t up4(int64_t bytes) { return static_cast<int32_t>((bytes + 3) / 4 * 4); }

/// False without memory. Sizes without bytes get none, which isn't a failure.
template <class T>
bool take(PlatMemHandle memory, int64_t count, T*& data) {
    // Cleared first, so on each failure and for empty sizes the caller holds null and not an old
    // pointer.
    data = nullptr;
    if (count <= 0) return true;
    // Dividing the limit avoids the overflow that multiplying first could cause.
    if (count > INT64_MAX / static_cast<int64_t>(sizeof(T))) return false;
    data = static_cast<T*>(PlatMemAlloc(memory, count * static_cast<int64_t>(sizeof(T))));
    return data != nullptr;
}

template <class T>
void giveBack(PlatMemHandle memory, T*& data) {
    PlatMemFree(memory, data);
    data = nullptr;
}

int32_t copyPlane0(const uint8_t* source, uint8_t* destination, int64_t size) {
    PlatMemCpy(destination, source, size);
    return 0;
}

// Equal pitches are required because the copy that follows is one block, with the padding of the
// rows in it.
template <class A, class B>
bool sameRows(const A& image, const B& rows) {
    return image.width == rows.width && image.height == rows.height && image.pitch[0] == rows.pitch;
}

/// Calls pixel(byte of the first channel, place among the 32-bit elements).
template <class Pixel>
void forPixels(const MskdMyImg* bytes, const MskdMyImg* words, Pixel pixel) {
    if (!bytes || !words || bytes->width != words->width || bytes->height != words->height) return;
    // Elements are found by width, not by pitch, so the rows of the 32-bit image must follow each
    // other without gaps. The byte image may have padding and several channels.
    auto* const elements = reinterpret_cast<int32_t*>(words->data);
    for (int64_t y = 0; y < bytes->height; ++y)
        for (int64_t x = 0; x < bytes->width; ++x)
            pixel(bytes->data[y * bytes->pitch + x * bytes->channels], elements[y * words->width + x]);
}

void fillRows(const MskdMyImg& image) {
    for (int64_t y = 0; y < image.height; ++y) image.rows[y] = image.data + y * image.pitch;
}

}  // namespace

int32_t kfvideomskd_ImgCreate(PlatMemHandle memory, MskdImg* image, int64_t format, int32_t width,
                              int32_t height) {
    if (!image) return MSKD_NULL;
    *image = {format, width, height, {}, {}};
    const Layout layout = layoutOf(format, width, height);
    // The image already has its size and null planes at this point, so it holds nothing that needs
    // releasing.
    if (layout.planes == 0) return MSKD_UNSUPPORTED;
    for (int p = 0; p < layout.planes; ++p) {
        const PlaneSize& plane = layout.plane[p];
        image->pitch[p] = up4(plane.rowBytes);
        const int64_t size = image->pitch[p] * std::max<int64_t>(plane.rows, 0);
        // Planes made before the failure stay in the image; the caller gives them back with
        // kfvideomskd_ImgRelease.
        if (!take(memory, size, image->plane[p])) return MSKD_NO_MEMORY;
        // Only formats with a single plane start out as zeros. With several planes the content is
        // undefined until the caller writes it.
        if (layout.planes == 1 && size > 0) PlatMemSet(image->plane[p], 0, size);
    }
    return 0;
}

void kfvideomskd_ImgRelease(PlatMemHandle memory, MskdImg* image) {
    if (!image) return;
    // Size 0 is enough, as just the number of planes is needed. The format must still be the one
    // the image was created with, or planes are missed.
    for (int p = 0; p < layoutOf(image->format, 0, 0).planes; ++p) giveBack(memory, image->plane[p]);
}

int32_t kfvideomskd_ImgCpy(const MskdImg* source, const MskdImg* destination) {
    if (!source || !destination) return MSKD_NULL;
    if (source->format != destination->format) return MSKD_UNSUPPORTED;
    if (source->width != destination->width || source->height != destination->height) return MSKD_INVALID;
    const Layout layout = layoutOf(source->format, source->width, source->height);
    for (int p = 0; p < layout.planes; ++p) {
        // Goes row by row, so the two pitches may differ, and the padding of the destination isn't
        // touched.
        for (int64_t y = 0; y < layout.plane[p].rows; ++y)
            PlatMemCpy(destination->plane[p] + y * destination->pitch[p],
                       source->plane[p] + y * source->pitch[p], layout.plane[p].rowBytes);
    }
    return 0;
}

int32_t kfvideomskd_MskCreate(PlatMemHandle memory, MskdMsk* mask, int32_t width, int32_t height) {
    if (!mask) return MSKD_NULL;
    *mask = {nullptr, up4(width), width, height};
    // Multiplied in 64 bits, because pitch and height are 32 bits each.
    const int64_t size = int64_t{mask->pitch} * height;
    if (!take(memory, size, mask->data)) return MSKD_NO_MEMORY;
    if (mask->data) PlatMemSet(mask->data, 0, size);
    return 0;
}

int32_t kfvideomskd_MskCpy(PlatMemHandle memory, const MskdMsk* source, MskdMsk* destination) {
    if (!source || !destination) return MSKD_NULL;
    // Copying onto itself has to stop here, since the next step frees the buffer that would be
    // read.
    if (source == destination) return 0;
    // The destination must be initialised, with null or with a buffer from this handle. It takes
    // over the pitch of the source, so one block copy is enough.
    PlatMemFree(memory, destination->data);
    *destination = {nullptr, source->pitch, source->width, source->height};
    const int64_t size = int64_t{source->pitch} * source->height;
    if (!take(memory, size, destination->data)) return MSKD_NO_MEMORY;
    if (destination->data && source->data) PlatMemCpy(destination->data, source->data, size);
    return 0;
}

void kfvideomskd_MskRelease(PlatMemHandle memory, MskdMsk* mask) {
    if (mask) giveBack(memory, mask->data);
}

// The right and bottom edges are exclusive: from 10 to 15 the block is 5 wide with a pitch of 8.
// Its bytes are not cleared.
int32_t kfvideomskd_BlockCreate(PlatMemHandle memory, MskdBlock* block, const __tag_rect* rect) {
    if (!block || !rect) return MSKD_NULL;
    const int64_t width = int64_t{rect->right} - rect->left, height = int64_t{rect->bottom} - rect->top;
    *block = {width, height, up4(width), nullptr, *rect};
    return take(memory, block->pitch * std::max<int64_t>(height, 0), block->data) ? 0 : MSKD_NO_MEMORY;
}

void kfvideomskd_BlockRelease(PlatMemHandle memory, MskdBlock* block) {
    if (!block) return;
    giveBack(memory, block->data);
    block->width = block->height = block->pitch = 0;
}

// The caller sets the three bin counts first; their product is the number of elements, which are
// not cleared. A product beyond 64 bits is reported as missing memory, and `data` is then left as
// it was.
int32_t kfvideomskd_HistCreate(PlatMemHandle memory, MskdHist* histogram) {
    if (!histogram) return MSKD_NULL;
    int64_t pairs = 0, all = 0;
    if (__builtin_mul_overflow(histogram->bins0, histogram->bins1, &pairs) ||
        __builtin_mul_overflow(pairs, histogram->bins2, &all)) {
        return MSKD_NO_MEMORY;
    }
    return take(memory, all, histogram->data) ? 0 : MSKD_NO_MEMORY;
}

void kfvideomskd_HistRelease(PlatMemHandle memory, MskdHist* histogram) {
    if (histogram) giveBack(memory, histogram->data);
}

MskdMyImg* kfvideomskd_CreateImg(PlatMemHandle memory, int64_t width, int64_t height, int64_t depth,
                                 int64_t channels) {
    // `depth` is in bits per channel: 5 pixels with 3 channels of 8 bits need 15 bytes and get a
    // pitch of 16.
    const int64_t pitch = (width * channels * depth / 8 + 3) / 4 * 4;
    if (width < 0 || height < 0 || pitch < 0) return nullptr;
    MskdMyImg* image = nullptr;
    if (!take(memory, 1, image)) return nullptr;
    *image = {width, height, pitch, height * pitch, channels, depth, nullptr, nullptr};
    // The pointers in the new image are null up to here, so the release below finds either null or
    // a buffer of this image, whichever of the two allocations failed.
    if (!take(memory, image->size, image->data) || !take(memory, height, image->rows)) {
        kfvideomskd_ReleaseImg(memory, &image);
        return nullptr;
    }
    if (image->data) PlatMemSet(image->data, 0, image->size);
    fillRows(*image);
    return image;
}

// Takes the address of the caller's pointer in order to clear it. The structure goes last, as its
// fields are needed to free the other two buffers.
void kfvideomskd_ReleaseImg(PlatMemHandle memory, MskdMyImg** image) {
    if (!image || !*image) return;
    PlatMemFree(memory, (*image)->data);
    PlatMemFree(memory, (*image)->rows);
    giveBack(memory, *image);
}

MskdMyImg* kfvideomskd_CopyImg(PlatMemHandle memory, const MskdMyImg* source) {
    if (!source || !source->data) return nullptr;
    MskdMyImg* const copy =
        kfvideomskd_CreateImg(memory, source->width, source->height, source->depth, source->channels);
    // The new pitch is computed afresh, so the sizes may differ; the smaller one keeps the copy
    // inside both buffers.
    if (copy) PlatMemCpy(copy->data, source->data, std::min(copy->size, source->size));
    return copy;
}

// Replaces the content of an existing image, so its old pointers must be valid or null. Unlike
// kfvideomskd_CopyImg it keeps the source's pitch and size exactly.
int32_t kfvideomskd_CopyImg2(PlatMemHandle memory, MskdMyImg* destination, const MskdMyImg* source) {
    if (!destination || !source) return MSKD_NULL;
    if (destination == source) return 0;
    PlatMemFree(memory, destination->data);
    PlatMemFree(memory, destination->rows);
    *destination = *source;
    // The assignment has copied the source's pointers too. If the next allocation failed with this
    // one still set, releasing the destination would free the source's rows.
    destination->rows = nullptr;
    if (!take(memory, source->size, destination->data)) return MSKD_NO_MEMORY;
    if (!take(memory, source->height, destination->rows)) {
        giveBack(memory, destination->data);
        return MSKD_NO_MEMORY;
    }
    if (destination->data && source->data) PlatMemCpy(destination->data, source->data, source->size);
    // Row pointers are computed again, since those of the source point into its own buffer.
    fillRows(*destination);
    return 0;
}

MskdMyImg kfvideomskd_MaskToMyImg(const MskdMask* mask) {
    if (!mask) return {};
    const MskdMsk plain{mask->data, mask->pitch, mask->width, mask->height};
    return kfvideomskd_MyMaskToMyImg(&plain);
}
MskdMyImg kfvideomskd_MyMaskToMyImg(const MskdMsk* mask) {
    if (!mask) return {};
    // The pixels are shared and there are no row pointers, so code that needs `rows` can't use
    // this view.
    return {mask->width, mask->height, mask->pitch, int64_t{mask->pitch} * mask->height, 1,
            8,           mask->data,   nullptr};
}
MskdMask kfvideomskd_MyImgToMask(const MskdMyImg* image) {
    const MskdMsk m = kfvideomskd_MyImgToMyMask(image);
    return {m.data, m.pitch, m.width, m.height, 0, 0, 0, 0};
}
MskdMsk kfvideomskd_MyImgToMyMask(const MskdMyImg* image) {
    if (!image) return {};
    // Narrows to 32 bits and drops depth and channels, so it suits images with one byte per pixel
    // whose sizes fit.
    return {image->data, static_cast<int32_t>(image->pitch), static_cast<int32_t>(image->width),
            static_cast<int32_t>(image->height)};
}
MskdMsk kfvideomskd_TranToMyMask(const MskdMyImg* image) { return kfvideomskd_MyImgToMyMask(image); }

int32_t kfvideomskd_KSE2RAWImg(const MskdImg* source, const MskdMyImg* destination) {
    if (!source || !destination) return MSKD_NULL;
    // The byte count comes from the plain image in both directions, so plane 0 must hold at least
    // that many bytes. Further planes are not copied.
    return sameRows(*source, *destination)
               ? copyPlane0(source->plane[0], destination->data, destination->size)
               : MSKD_INVALID;
}
int32_t kfvideomskd_RAWImg2KSE(const MskdMyImg* source, const MskdImg* destination) {
    if (!source || !destination) return MSKD_NULL;
    return sameRows(*destination, *source) ? copyPlane0(source->data, destination->plane[0], source->size)
                                           : MSKD_INVALID;
}

void kfvideomskd_U1to_I32(const MskdMyImg* source, const MskdMyImg* destination) {
    forPixels(source, destination, [](uint8_t byte, int32_t& element) { element = byte; });
}
void U1to_I32_Thres(const MskdMyImg* source, const MskdMyImg* destination, int32_t threshold) {
    forPixels(source, destination, [=](uint8_t byte, int32_t& element) {
        // Elements at or below the threshold keep their old content, so the caller prepares the
        // destination.
        if (byte > threshold) element = 255;
    });
}
void kfvideomskd_I32to_U1(const MskdMyImg* source, const MskdMyImg* destination) {
    // The byte image always goes first, here as the one written to. The cast keeps the low 8 bits,
    // so 300 becomes 44.
    forPixels(destination, source,
              [](uint8_t& byte, int32_t element) { byte = static_cast<uint8_t>(element); });
}

// Makes a deep copy. The destination is overwritten without freeing anything, so it must own no
// buffers. After MSKD_NO_MEMORY it holds what was copied so far and should go to
// kfvideomskd_FaceinfoRelease.
int32_t kfvideomskd_FaceinfoCpy(PlatMemHandle memory, const MskdFaceInfo* source, MskdFaceInfo* destination) {
    if (!source || !destination) return MSKD_NULL;
    *destination = {};
    const int64_t n = source->count;
    if (n < 1) return MSKD_NO_FACE;
    if (!source->rects) return MSKD_NO_RECTANGLES;
    // Set before the allocations, because the release function uses it to walk over the point
    // lists.
    destination->count = n;
    if (!take(memory, n, destination->rects) || !take(memory, n, destination->angles)) return MSKD_NO_MEMORY;
    std::copy_n(source->rects, n, destination->rects);
    if (source->angles) {
        std::copy_n(source->angles, n, destination->angles);
    } else {
        std::fill_n(destination->angles, n, 0);
    }
    if (!source->points) return 0;
    if (!take(memory, n, destination->points)) return MSKD_NO_MEMORY;
    // Empties each entry before the loop, so if a later allocation fails, the remaining entries
    // hold null and not random pointers.
    std::fill_n(destination->points, n, MskdPoints{});
    for (int64_t i = 0; i < n; ++i) {
        const MskdPoints& from = source->points[i];
        MskdPoints& to = destination->points[i];
        // A face without points keeps its empty entry, so the indices still match those of the
        // rectangles.
        if (from.count < 1 || !from.points) continue;
        if (!take(memory, from.count, to.points)) return MSKD_NO_MEMORY;
        to.count = from.count;
        std::copy_n(from.points, from.count, to.points);
    }
    return 0;
}

void kfvideomskd_FaceinfoRelease(PlatMemHandle memory, MskdFaceInfo* faces) {
    if (!faces) return;
    // The lists of the single faces go first, as they can be reached only through `points`. On a
    // second call `points` is null and the loop ends at once, although `count` is kept.
    for (int64_t i = 0; faces->points && i < faces->count; ++i) giveBack(memory, faces->points[i].points);
    giveBack(memory, faces->points);
    giveBack(memory, faces->angles);
    giveBack(memory, faces->rects);
}
