/*
 * Brings the caller's pictures into the form the rendering stages work on, and the result back.
 * Semi-planar pictures are attached as they are; packed ones go through NV21 images that the
 * object owns and reuses while the size stays the same. refocusSetYuvImages has to run before the
 * stages, and refocusWriteOutput once after them, since it may swap the chroma in place.
 * copyUnblurred goes the same way with a temporary object if the formats differ.
 */
#include "engine/refocus/attach.h"

#include <algorithm>

#include "mat/colour.h"
#include "mat/image_desc.h"

namespace tov {
namespace {

bool isSemiPlanar(uint32_t format) { return format == TOV_NV12 || format == TOV_NV21; }
bool isPacked(uint32_t format) { return format == TOV_BGR888 || format == TOV_RGB888; }

// Two pixels each way are the least that fill a chroma pair and that finishOddSides can copy from.
bool hasPixels(const __tag_PXFR_OFFSCREEN& image) {
    Plane<uint8_t> planes[4];
    return planesOf(image, planes) == Status::ok && image.width >= 2 && image.height >= 2;
}

Status makeOwned(ConvertedImage& owned, const __tag_PXFR_OFFSCREEN& like) {
    // The format needs no comparison, as these images are allocated as NV21 only.
    if (owned.image.width == like.width && owned.image.height == like.height) return Status::ok;
    PlatMemFree(nullptr, owned.image.planes[0]);
    // Emptied before allocating, so that a failure leaves neither the freed pointer nor the old
    // size, which would pass the test above next time.
    owned.image = {};
    return imageRecordAlloc(nullptr, like.width, like.height, TOV_NV21, owned.image);
}

Status toNv21(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& from, const __tag_PXFR_OFFSCREEN& to) {
    return from.format == TOV_BGR888 ? convertBgrToNv21Banded(pool, from, to)
                                     : convertRgbToNv21Banded(pool, from, to);
}
Status fromNv21(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& from, const __tag_PXFR_OFFSCREEN& to) {
    return to.format == TOV_BGR888 ? convertNv21ToBgrBanded(pool, from, to)
                                   : convertNv21ToRgbBanded(pool, from, to);
}

/// An odd last column or row has no chroma, and the conversion leaves it out: it takes the pixels beside it.
void finishOddSides(const __tag_PXFR_OFFSCREEN& packed) {
    const int width = packed.width, height = packed.height;
    const auto pixel = [&](int x, int y) {
        return packed.planes[0] + int64_t{y} * (packed.pitches[0] ? packed.pitches[0] : 3 * width) + 3 * x;
    };
    // At a width of 5, column 3 is copied to column 4. The last row comes afterwards, so that the
    // row it copies is already complete.
    for (int y = 0; width % 2 && y < height; ++y) std::copy_n(pixel(width - 2, y), 3, pixel(width - 1, y));
    if (height % 2) std::copy_n(pixel(0, height - 2), 3 * width, pixel(0, height - 1));
}

}  // namespace

Status checkPictures(const __tag_PXFR_OFFSCREEN& source, const __tag_PXFR_OFFSCREEN& destination) {
    const auto known = [](uint32_t format) { return isSemiPlanar(format) || isPacked(format); };
    if (!known(source.format) || !known(destination.format)) return Status::unsupported;
    if (!hasPixels(source) || !hasPixels(destination) || source.width != destination.width ||
        source.height != destination.height)
        return Status::invalid;
    return Status::ok;
}

Status refocusSetYuvImages(RefocusObject& r, const __tag_PXFR_OFFSCREEN& source,
                           const __tag_PXFR_OFFSCREEN& destination) {
    TOV_TRY(checkPictures(source, destination));
    r.srcImage = source;
    r.dstImage = destination;
    if (isPacked(source.format)) {
        TOV_TRY(makeOwned(r.ownedSrc, source));
        TOV_TRY(toNv21(r.pool, source, r.ownedSrc.image));
        r.srcImage = r.ownedSrc.image;
    }
    if (isPacked(destination.format)) {
        // Only room for the result; refocusWriteOutput converts it into the caller's picture.
        TOV_TRY(makeOwned(r.ownedDst, destination));
        r.dstImage = r.ownedDst.image;
    }
    return Status::ok;
}

Status refocusWriteOutput(const RefocusObject& r, const __tag_PXFR_OFFSCREEN& destination) {
    // The stages keep the source's order of chroma.
    if (r.srcImage.format != r.dstImage.format) swapChromaPairs(r.pool, chromaPlane(r.dstImage));
    if (!isPacked(destination.format)) return Status::ok;
    TOV_TRY(fromNv21(r.pool, r.dstImage, destination));
    finishOddSides(destination);
    return Status::ok;
}

Status copyUnblurred(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& source,
                     const __tag_PXFR_OFFSCREEN& destination) {
    if (source.format == destination.format) return copyNvImage(source, destination);
    RefocusObject r;
    r.pool = pool;
    TOV_TRY(refocusSetYuvImages(r, source, destination));
    // The same memory under the source's format: the chroma is copied in the source's order, as
    // the stages would leave it, and refocusWriteOutput then swaps it where needed.
    __tag_PXFR_OFFSCREEN sameOrder = r.dstImage;
    sameOrder.format = r.srcImage.format;
    TOV_TRY(copyNvImage(r.srcImage, sameOrder));
    return refocusWriteOutput(r, destination);
}

}  // namespace tov
