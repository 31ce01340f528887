/*
 * Finds faces in the bright frame and extracts their skin from both frames. Detected faces are
 * preferred, and the caller's serve only when there are none; either way they are narrowed, cut to
 * the frame and passed to the extraction, whose two masks go on to the spreading step. Without a
 * face, the cleared masks are the result.
 */
#include "hdr/masks/frame_people.h"
#include "hdr/masks/masks.h"
#include "hdr/masks/skin.h"
#include "hdr/masks/stages.h"

namespace tov {
namespace {

/// A face that lies on its side fills four fifths of its rectangle's height.
void narrow(Face& face) {
    __tag_rect& r = face.rect;
    if (face.head != Head::left && face.head != Head::right) return;
    // A rectangle from 100 to 200 gives half 50 and reach 40, so 110 to 190 remains.
    const int half = (r.bottom - r.top) / 2, centre = r.top + half, reach = 4 * half / 5;
    r.top = centre - reach;
    r.bottom = centre + reach;
}

}  // namespace

Status hdrFindSkin(const HdrFrames& run, HdrPeople& people) {
    const Yuv444& frame = run.brightFrame().work;
    people.faceCount = 0;
    if (!clearedMask(people.softSkin, frame.y) || !clearedMask(people.skinMask, frame.y))
        return Status::noMemory;

    HdrNv21 bright, dark;
    TOV_TRY(bright.make(frame));
    FaceList faces;
    const Status detection = hdrDetectFaces(bright.record(), 16, faces);
    // Other failures leave `faces` empty, so the caller's faces get their chance below.
    if (detection == Status::noMemory) return detection;
    const _tag_TOV_HDR_FACEINFO& given = run.callerFaces;
    if (faces.count == 0 && given.rects && given.orientations)
        faces.take(given.rects, given.orientations, given.count, kHdrScale);
    for (int i = 0; i < faces.count; ++i) narrow(faces.faces[i]);
    faces.keepInside(frame.y.cols - 1, frame.y.rows - 1);
    if (faces.count == 0) return Status::ok;
    people.faceCount = faces.count;
    people.firstFace = faces.faces[0];

    ImageMat brightSkin, darkSkin;
    if (!clearedMask(brightSkin, frame.y) || !clearedMask(darkSkin, frame.y)) return Status::noMemory;
    TOV_TRY(dark.make(run.darkFrame().work));
    TOV_TRY(hdrExtractSkin(bright.record(), faces, brightSkin.plane()));
    TOV_TRY(hdrExtractSkin(dark.record(), faces, darkSkin.plane()));
    return hdrSpreadSkin(run, people, brightSkin, darkSkin);
}

}  // namespace tov
