// The face detector for still images. No cascade is built in: it can be made and asked, and finds no face.
#pragma once

#include "base/status.h"
#include "tovalin/memory.h"

namespace tov {

struct FaceDetector;

/// The arrays belong to the caller and hold as many entries as the detector's maximum.
struct KfdFaceResult {
    __tag_rect* rects;
    int32_t count;
    int32_t* orientations;
};

/// `minimum` and `step` tune the search; `maxFaces` is at least 1.
Status KFD_InitialFaceEngine(PlatMemHandle memory, FaceDetector** engine, int32_t minimum, int32_t step,
                             int32_t maxFaces);
/// Frees the engine; null is ignored.
Status KFD_UninitialFaceEngine(PlatMemHandle memory, FaceDetector* engine);
Status KFD_StillImageFaceDetection(FaceDetector* engine, const __tag_PXFR_OFFSCREEN* image,
                                   KfdFaceResult* result);

}  // namespace tov
