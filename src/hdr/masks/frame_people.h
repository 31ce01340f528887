// Faces and their skin in one reduced frame.
#pragma once

#include <array>

#include "hdr/frames/two_frame_run.h"
#include "mat/image_desc.h"

namespace tov {

struct FaceList {
    static constexpr int capacity = 10;  // as many as callers may give
    std::array<Face, capacity> faces;
    int count = 0;

    /// Rectangles are `scale` times as large as in the frame; without directions, every head is upright.
    void take(const __tag_rect* rects, const int32_t* heads, int n, int scale);
    /// Cuts the rectangles there, and drops what is left of those outside.
    void keepInside(int right, int bottom);
};

/// Chroma of a quarter of the size, as detectors take it, from planes of full size.
void hdrPlanarToSemiPlanar420(Plane<const uint8_t> u, Plane<const uint8_t> v, Plane<ChromaPair> vu);

/// A working frame as a TOV_NV21 image.
struct HdrNv21 {
    ImageMat luma, vu;

    Status make(const Yuv444& frame);
    __tag_PXFR_OFFSCREEN record() { return twoPlaneAsImageNv21(luma.plane(), vu.plane<ChromaPair>()); }
};

/// Looks in a TOV_NV21 image, of which the detector keeps up to 20 `scale` pixels on the longer side.
Status hdrDetectFaces(const __tag_PXFR_OFFSCREEN& image, int scale, FaceList& faces);

/// 255 on the skin of the faces, fading at its edges, 0 elsewhere; as large as the TOV_NV21 image.
Status hdrExtractSkin(const __tag_PXFR_OFFSCREEN& image, const FaceList& faces, Plane<uint8_t> skin);

/// Paints a ramp over the body below a face, or beside it; it fades with the distance from the face and from
/// the body's axis.
void hdrPaintBody(const Face& face, Plane<uint8_t> skin);
/// Shadows count as skin: everything below luma 64, less and less up to 192.
void hdrAddShadows(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<uint8_t> skin);

}  // namespace tov
