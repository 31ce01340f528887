#include <algorithm>

#include "api/calibration_input.h"
#include "api/handle.h"

namespace {

using Handle = _tag_TOV_ZVKP_Handle;

/// The detector tells 12 directions apart, the engine four.
int32_t headDirection(int32_t detected) {
    switch (detected) {
        case 5:
        case 12:
            return 1;
        case 6:
        case 7:
            return 2;
        case 8:
        case 9:
            return 4;
        case 10:
        case 11:
            return 3;
        default:
            return detected;
    }
}

DisparityInputList findFaces(Handle& h, const __tag_PXFR_OFFSCREEN& image) {
    tov::KfdFaceResult faces{h.faceRects, 0, h.faceOrientations};
    if (tov::KFD_StillImageFaceDetection(h.faceDetector, &image, &faces) != tov::Status::ok) faces.count = 0;
    std::transform(h.faceOrientations, h.faceOrientations + faces.count, h.faceOrientations, headDirection);
    return {h.faceRects, h.faceOrientations, faces.count, 0};
}

void findBodies(Handle& h, const __tag_PXFR_OFFSCREEN& image, tov::HbdResult& bodies) {
    const int32_t roll = h.cameraRoll;
    const uint8_t orientation = roll == 0 ? 3 : roll == 90 ? 4 : roll == 180 ? 6 : roll == 270 ? 5 : 2;
    (void)tov::Tovalin_HBD_SetOrt(h.bodyDetector, orientation);
    if (tov::Tovalin_HBD_Detection(h.bodyDetector, &image, &bodies) != tov::Status::ok) bodies.count = 0;
}

}  // namespace

int32_t TOV_ZVKP_CalcDisparityData(Handle* handle, const __tag_PXFR_OFFSCREEN* main,
                                   const __tag_PXFR_OFFSCREEN* aux, const _tag_TOV_ZVKP_METADATA* metadata) {
    if (!handle || !main || !aux || !metadata || main->width < 1 || aux->width < 1) return TOV_INVALID;
    Handle& h = *handle;
    h.imageDegree = metadata->imageDegree;
    if (tov::handOverCalibration(h, *main, *aux) != TOV_OK) return TOV_FAILED;

    DisparityInputInfo info;
    TOVZVK_GetDefaultParam(&info);
    info.imageDegree = h.imageDegree;
    info.fieldOfView = 42.0f;
    // The detector's faces only: a host's may come from a preview with another crop.
    info.faces = findFaces(h, *main);
    tov::HbdResult bodies{};
    findBodies(h, *main, bodies);
    info.bodies = {bodies.rects, bodies.values, bodies.count, 0};
    return TOVZVK_CalcDisparityMap(h.engine, main, aux, &info);
}

int32_t TOV_ZVKP_SetCameraRoll(Handle* handle, uint32_t quarters) {
    if (!handle) return TOV_INVALID;
    if (quarters < 4) handle->cameraRoll = static_cast<int32_t>(quarters) * 90;
    return TOV_OK;
}

int32_t TOV_ZVKP_SetImageDegree(Handle* handle, int32_t degree) {
    if (!handle) return TOV_INVALID;
    handle->imageDegree = degree;
    return TOV_OK;
}
