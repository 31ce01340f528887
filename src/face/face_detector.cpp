/*
 * Places an engine in the caller's memory, gives it back on request, and answers a complete query
 * with a count of zero.
 */
#include "face/face_detector.h"

#include <new>

namespace tov {

struct FaceDetector {
    int32_t maxFaces;
};

Status KFD_InitialFaceEngine(PlatMemHandle memory, FaceDetector** engine, int32_t, int32_t,
                             int32_t maxFaces) {
    if (!engine || maxFaces < 1) return Status::invalid;
    // When memory runs out, `*engine` becomes null along with the status; refused arguments leave
    // it untouched.
    void* block = PlatMemAlloc(memory, sizeof(FaceDetector));
    *engine = block ? new (block) FaceDetector{maxFaces} : nullptr;
    return block ? Status::ok : Status::noMemory;
}

Status KFD_UninitialFaceEngine(PlatMemHandle memory, FaceDetector* engine) {
    PlatMemFree(memory, engine);
    return Status::ok;
}

Status KFD_StillImageFaceDetection(FaceDetector* engine, const __tag_PXFR_OFFSCREEN* image,
                                   KfdFaceResult* result) {
    if (!engine || !image || !result) return Status::invalid;
    result->count = 0;
    return Status::ok;
}

}  // namespace tov
