// Between matrices and image descriptors, and copies of images as a whole. No function here converts pixels.
#pragma once

#include "imgproc/image/layout.h"
#include "mat/image_mat.h"

namespace tov {

/// Descriptions that own nothing; they are good as long as their source is.
__tag_PXFR_OFFSCREEN matAsGrayImage(const ImageMat& mat);
__tag_PXFR_OFFSCREEN matAsColorImage(const ImageMat& mat);
__tag_PXFR_OFFSCREEN rawAsGrayImage(Plane<uint8_t> plane);
__tag_PXFR_OFFSCREEN twoPlaneAsImageNv21(Plane<uint8_t> luma, Plane<ChromaPair> vu);
/// The same with chroma of the luma's size: a pair for every pixel.
__tag_PXFR_OFFSCREEN twoPlaneAsImage899(Plane<uint8_t> luma, Plane<ChromaPair> vu);

/// Lays out and allocates NV12, NV21, I420, YV12 or gray pixels of exactly this size, rows rounded up to 4
/// bytes; other formats get no pixels and ok. The caller frees plane 0 with PlatMemFree.
Status imageRecordAlloc(PlatMemHandle memory, int width, int height, uint32_t format,
                        __tag_PXFR_OFFSCREEN& image);

/// Copies all planes between images of one size and format, each with its own pitches.
Status copyNvImage(const __tag_PXFR_OFFSCREEN& src, const __tag_PXFR_OFFSCREEN& dst);

/// Copies a rectangle to another place; both have one size and lie in their images. Not for bytes of colour.
Status copyNvImageRect(const __tag_PXFR_OFFSCREEN& src, const __tag_rect& srcRect,
                       const __tag_PXFR_OFFSCREEN& dst, const __tag_rect& dstRect);

}  // namespace tov
