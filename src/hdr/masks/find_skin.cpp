#include <algorithm>
#include <array>
#include <cstdlib>

#include "base/people.h"
#include "engine/mat/image_desc.h"
#include "hdr/masks/masks.h"
#include "hdr/masks/skin.h"
#include "hdr/masks/stages.h"
#include "tovalin/faces.h"

namespace tov {
namespace {

struct FaceList {
    static constexpr int capacity = 10;  // as many as callers may give
    std::array<Face, capacity> faces;
    int count = 0;

    void take(const __tag_rect* rects, const int32_t* heads, int n, int scale) {
        count = std::clamp(n, 0, capacity);
        for (int i = 0; i < count; ++i) {
            const __tag_rect& r = rects[i];
            faces[i] = {{r.left / scale, r.top / scale, r.right / scale, r.bottom / scale},
                        headFrom(heads[i])};
        }
    }
};

/// The frame with chroma of a quarter of the size, which the detector takes.
Status hdrPlanarToSemiPlanar420(const Yuv444& frame, ImageMat& vu) {
    if (!matTryCreate(vu, frame.y.rows / 2, frame.y.cols / 2, kU8C2)) return Status::noMemory;
    const auto mean = [](const ImageMat& plane, int x, int y) {
        const uint8_t* const upper = plane.row(2 * y) + 2 * x;
        const uint8_t* const lower = plane.row(2 * y + 1) + 2 * x;
        return static_cast<uint8_t>((upper[0] + upper[1] + lower[0] + lower[1] + 2) >> 2);
    };
    for (int y = 0; y < vu.rows; ++y) {
        ChromaPair* const out = vu.row<ChromaPair>(y);
        for (int x = 0; x < vu.cols; ++x) out[x] = {mean(frame.v, x, y), mean(frame.u, x, y)};
    }
    return Status::ok;
}

Status detectFaces(const Yuv444& frame, FaceList& faces) {
    ImageMat vu;
    TOV_TRY(hdrPlanarToSemiPlanar420(frame, vu));
    ImageMat luma = frame.y;  // the detector only reads, but its record can't say so
    const __tag_PXFR_OFFSCREEN image = twoPlaneAsImageNv21(luma.plane(), vu.plane<ChromaPair>());
    KfdFaceHandle* detector = nullptr;
    // Only a lack of memory keeps it from being made.
    if (KFD_InitialFaceEngine(nullptr, &detector, KFD_UP_LEFT_RIGHT, 16, 5) != TOV_OK)
        return Status::noMemory;
    __tag_rect rects[FaceList::capacity];
    int32_t heads[FaceList::capacity];
    KfdFaceResult result{rects, 0, heads};
    const int32_t status = KFD_StillImageFaceDetection(nullptr, detector, &image, &result, nullptr, nullptr);
    KFD_UninitialFaceEngine(nullptr, detector);
    if (status == TOV_OK) faces.take(rects, heads, result.count, 1);
    return static_cast<Status>(status);
}

/// Inclusive bounds inside the frame. A face that lies on its side fills four fifths of its rectangle's
/// height.
__tag_rect fitFace(const Face& face, const ImageMat& frame) {
    __tag_rect r = face.rect;
    if (face.head == Head::left || face.head == Head::right) {
        const int half = (r.bottom - r.top) / 2, centre = r.top + half, reach = 4 * half / 5;
        r.top = centre - reach;
        r.bottom = centre + reach;
    }
    const int right = frame.cols - 1, bottom = frame.rows - 1;
    return {std::clamp(r.left, 0, right), std::clamp(r.top, 0, bottom), std::clamp(r.right, 0, right),
            std::clamp(r.bottom, 0, bottom)};
}

}  // namespace

Status hdrFindSkin(const HdrFrames& run, HdrPeople& people) {
    const Yuv444& frame = run.brightFrame().work;
    people.faceCount = 0;
    if (!clearedMask(people.softSkin, frame.y) || !clearedMask(people.skinMask, frame.y))
        return Status::noMemory;

    FaceList faces;
    const Status detection = detectFaces(frame, faces);
    if (detection == Status::noMemory) return detection;
    const _tag_TOV_HDR_FACEINFO& given = run.callerFaces;
    if (faces.count == 0 && given.rects && given.orientations)
        faces.take(given.rects, given.orientations, given.count, kHdrScale);
    for (int i = 0; i < faces.count; ++i) {
        __tag_rect& face = faces.faces[i].rect;
        face = fitFace(faces.faces[i], frame.y);
        for (int y = face.top; y <= face.bottom; ++y) {
            std::fill_n(people.skinMask.row(y) + face.left, std::max(face.right - face.left + 1, 0),
                        uint8_t{255});
        }
    }
    people.faceCount = faces.count;
    if (faces.count == 0) return Status::ok;
    people.firstFace = faces.faces[0];

    // This build has no skin extractor, so nothing is known but the faces' rectangles.
    ImageMat brightSkin, darkSkin;
    if (!clearedMask(brightSkin, frame.y) || !clearedMask(darkSkin, frame.y)) return Status::noMemory;
    return hdrSpreadSkin(run, people, brightSkin, darkSkin);
}

}  // namespace tov
