// Depth requests: finds the people in the main frame while the engine prepares the pair.
#include <algorithm>
#include <functional>
#include <span>

#include "api/calibration_input.h"
#include "api/dumps.h"
#include "api/handle.h"
#include "api/whole.h"
#include "base/people.h"
#include "engine/context/log.h"
#include "engine/depth_request.h"

namespace {

using tov::Status;
using Handle = _tag_TOV_ZVKP_Handle;

/// A picture whose faces can't be looked for has none: its depth is still far better than no depth.
DisparityInputList findFaces(Handle& h, const __tag_PXFR_OFFSCREEN& image) {
    // The detector writes into the handle's arrays, and the list returned points there: it holds
    // until the next search.
    KfdFaceResult faces{h.faceRects, 0, h.faceOrientations};
    if (KFD_StillImageFaceDetection(nullptr, h.faceDetector, &image, &faces, nullptr, nullptr) != TOV_OK)
        faces.count = 0;
    // Converted in place, and only as many as were found; after a failure the span is empty.
    for (int32_t& orientation : std::span(h.faceOrientations).first(static_cast<size_t>(faces.count)))
        orientation = static_cast<int32_t>(tov::headFrom(orientation));
    return {h.faceRects, h.faceOrientations, faces.count, 0};
}

/// Takes out the faces that aren't inside the image.
void dropStrayFaces(TovZvkRegions& faces, const __tag_PXFR_OFFSCREEN& image) {
    // The count may come straight from a host, while the arrays are read up to 16 entries at most.
    const int listed = std::clamp(faces.count, 0, 16);
    faces.count = 0;
    for (int i = 0; i < listed; ++i) {
        const __tag_rect r = faces.rects[i];
        // The right and bottom edges count as part of the face: in an image 100 wide, 99 is kept
        // and 100 is dropped.
        if (r.left < 0 || r.top < 0 || r.right <= r.left || r.bottom <= r.top || r.right >= image.width ||
            r.bottom >= image.height)
            continue;
        // Closes the gaps in place. The count never runs ahead of `i`, so no unread face is
        // overwritten, and each value moves along with its rectangle.
        faces.rects[faces.count] = r;
        faces.values[faces.count++] = faces.values[i];
    }
}

void dump(const Handle& h, const __tag_PXFR_OFFSCREEN& main, const __tag_PXFR_OFFSCREEN& aux,
          const _tag_TOV_ZVK_METADATA_INTER& metadata, const char* folder) {
    tov::IQUtils_Image::DumpInputDataAndParams(&main, &aux, &metadata, h.calibration, h.camera,
                                               {folder, h.dumpTimestamp});
    tov::IQUtils_Base::DumpCropSizes(folder, h.created, h.camera);
}

constexpr char kRequest[] = "Depth request";

/// Ends a request for another picture that doesn't reach the engine as the engine ends its own.
int32_t giveUp(TovZvkContext& engine, const __tag_PXFR_OFFSCREEN& main, Status status) {
    tov::keepFlatDepth(engine, &main);
    logOutcome(engine, kRequest, status);
    return code(status);
}

// Describes the cameras first, since the engine can't measure without them, then gathers the input
// and leaves the search for people to a callback. The host's faces are cleaned in the caller's
// metadata, but they serve the dump only.
int32_t measure(Handle& h, const __tag_PXFR_OFFSCREEN& main, const __tag_PXFR_OFFSCREEN& aux,
                _tag_TOV_ZVK_METADATA_INTER& metadata, const char* folder) {
    h.dumpTimestamp = tov::millisecondsNow();
    const Status described = tov::describeCameras(h, main, aux);
    if (described != Status::ok)
        return giveUp(*h.engine, main, described == Status::noMemory ? described : Status::failed);
    dropStrayFaces(metadata.faces, main);
    DisparityInputInfo info;
    TOVZVK_GetDefaultParam(&info);
    info.imageDegree = h.imageDegree;
    info.fieldOfView = 42.0f;
    const TovZvkRegions& extras = metadata.extras;
    info.extras = {extras.rects, extras.values, std::clamp(extras.count, 0, 16), 0};
    // Lives here and not in the lambda, because `found.bodies` still points to it after the
    // callback has returned.
    int32_t percent[HBD_MAX_BODIES];
    const auto findPeople = [&](DisparityInputInfo& found) {
        // The detector's faces only: a host's may come from a preview with another crop.
        found.faces = findFaces(h, main);
        h.bodyDetector.DoDetectio(main, h.params.cameraRoll);
        HbdResult& bodies = h.bodyDetector.result;
        // Cut to whole percents: 0.996 becomes 99.
        std::transform(bodies.confidences, bodies.confidences + bodies.count, percent,
                       [](float confidence) { return static_cast<int32_t>(100 * confidence); });
        found.bodies = {bodies.rects, percent, bodies.count, 0};
    };
    // Before the calculation, so the input is on disk even when the engine fails.
    if (folder) dump(h, main, aux, metadata, folder);
    return tov::calcDisparityMap(h.engine, &main, &aux, &info, !h.upright(), std::ref(findPeople));
}

}  // namespace

void tov::Bodydetection_Imp::Uninit() {
    if (engine_) Tovalin_HBD_UinitEngine(nullptr, &engine_);
}

void tov::Bodydetection_Imp::DoDetectio(const __tag_PXFR_OFFSCREEN& image, int32_t roll) {
    // The codes don't follow the angle: 180 takes 6 and 270 takes 5. Any angle other than the four
    // gives 2.
    const uint8_t orientation = roll == 0 ? 3 : roll == 90 ? 4 : roll == 180 ? 6 : roll == 270 ? 5 : 2;
    Tovalin_HBD_SetOrt(engine_, orientation);
    // A failed search counts as a picture without bodies, as it does for faces, and the request
    // goes on.
    if (Tovalin_HBD_Detection(nullptr, engine_, &image, HBD_FIND, &result) != TOV_OK) result.count = 0;
}

int32_t TOV_ZVKP_CalcDisparityData(Handle* handle, const __tag_PXFR_OFFSCREEN* main,
                                   const __tag_PXFR_OFFSCREEN* aux, const _tag_TOV_ZVKP_METADATA* given) {
    if (!handle || !main || !aux || !given) return tov::refuseNull(kRequest);
    _tag_TOV_ZVK_METADATA_INTER metadata{};
    metadata.faces.count = std::clamp(given->faceCount, 0, 16);
    // Without rectangles the counted faces stay all zero, and dropStrayFaces removes them because
    // their right edge isn't beyond the left.
    if (given->faces) std::copy_n(given->faces, metadata.faces.count, metadata.faces.rects);
    if (given->orientations) std::copy_n(given->orientations, metadata.faces.count, metadata.faces.values);
    // Stored in the handle as well, because describeCameras and measure take the angle from there.
    // It replaces what TOV_ZVKP_SetImageDegree set.
    metadata.imageDegree = handle->imageDegree = given->imageDegree;
    return TOV_ZVKP_CalcDisparityData_Inter(handle, main, aux, &handle->params, &metadata, 0, nullptr);
}

int32_t TOV_ZVKP_CalcDisparityData_Inter(Handle* handle, const __tag_PXFR_OFFSCREEN* main,
                                         const __tag_PXFR_OFFSCREEN* aux, const Zorvane_Param_Image* params,
                                         _tag_TOV_ZVK_METADATA_INTER* metadata, int32_t dumps,
                                         const char* folder) {
    if (!handle || !main || !aux || !params || !metadata) return tov::refuseNull(kRequest);
    TovZvkContext& engine = *handle->engine;
    // Refused without giveUp, which would put a flat depth in place of the one that the host
    // supplied.
    if (engine.mode != 1)  // its depth is the host's
        return tov::refuse(TOV_INVALID, "a handle of this mode only refocuses", kRequest);
    tov::Plane<uint8_t> luma[4];  // of the auxiliary frame, whose chroma isn't needed
    // Only the status of planesAs matters; the planes themselves aren't used.
    if (!tov::isWhole(*main) || planesAs(TOV_GRAY8, *aux, luma) != Status::ok)
        return giveUp(engine, *main, because(engine, Status::invalid, "a frame lacks pixels"));
    // A folder counts only when `dumps` is exactly 1.
    return measure(*handle, *main, *aux, *metadata, dumps == 1 ? folder : nullptr);
}

int32_t TOV_ZVKP_SetCameraRoll(Handle* handle, uint32_t quarters) {
    if (!handle) return tov::refuseNull();
    // 3 quarters become 270 degrees. Larger numbers leave the roll as it was and still give
    // TOV_OK.
    if (quarters < 4) handle->params.cameraRoll = static_cast<int32_t>(quarters) * 90;
    return TOV_OK;
}

int32_t TOV_ZVKP_SetImageDegree(Handle* handle, int32_t degree) {
    if (!handle) return tov::refuseNull();
    // Counts for TOV_ZVKP_SetCaliTransParam and TOV_ZVKP_CalcDisparityData_Inter, which bring no
    // angle of their own to the handle.
    handle->imageDegree = degree;
    return TOV_OK;
}
