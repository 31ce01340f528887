#include "engine/refocus/attach.h"

#include "mat/colour.h"
#include "mat/image_desc.h"

namespace tov {
namespace {

bool isSemiPlanar(uint32_t format) { return format == TOV_NV12 || format == TOV_NV21; }
bool isPacked(uint32_t format) { return format == TOV_BGR888 || format == TOV_RGB888; }

bool hasPixels(const __tag_PXFR_OFFSCREEN& image) {
    Plane<uint8_t> planes[4];
    return planesOf(image, planes) == Status::ok && image.width >= 2 && image.height >= 2;
}

Status makeOwned(ConvertedImage& owned, const __tag_PXFR_OFFSCREEN& like) {
    if (owned.image.width == like.width && owned.image.height == like.height) return Status::ok;
    PlatMemFree(nullptr, owned.image.planes[0]);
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
        TOV_TRY(makeOwned(r.ownedDst, destination));
        r.dstImage = r.ownedDst.image;
    }
    return Status::ok;
}

Status refocusWriteOutput(const RefocusObject& r, const __tag_PXFR_OFFSCREEN& destination) {
    // The stages keep the source's order of chroma.
    if (r.srcImage.format != r.dstImage.format) swapChromaPairs(r.pool, chromaPlane(r.dstImage));
    return isPacked(destination.format) ? fromNv21(r.pool, r.dstImage, destination) : Status::ok;
}

Status copyUnblurred(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& source,
                     const __tag_PXFR_OFFSCREEN& destination) {
    if (source.format == destination.format) return copyNvImage(source, destination);
    RefocusObject r;
    r.pool = pool;
    TOV_TRY(refocusSetYuvImages(r, source, destination));
    __tag_PXFR_OFFSCREEN sameOrder = r.dstImage;
    sameOrder.format = r.srcImage.format;
    TOV_TRY(copyNvImage(r.srcImage, sameOrder));
    return refocusWriteOutput(r, destination);
}

}  // namespace tov
