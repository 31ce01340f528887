/*
 * Offers the engine's entry points and the texts that explain its error codes. KHDR_EXP_Init makes
 * an engine in memory from the caller's handle, the setters act on it, KHDR_Run uses it and
 * KHDR_EXP_Uninit gives it back. KHDR_Run itself checks mode and frame count and leaves the work
 * to KHDR2Frame_Run. hdrReason stands apart: it goes through the arguments again to find which one
 * explains a status.
 */
#include "hdr/hdr_engine.h"

#include <algorithm>
#include <new>

#include "imgproc/image/layout.h"
#include "platform/log.h"

namespace tov {
namespace {

/// What the engine can't use.
const char* wrongArgument(int32_t status, const Image* frames, int32_t count, const Image& output) {
    // The first check that fails gives the reason. This one has to lead, since the others read
    // both frames.
    if (!frames || count != 2) return "two frames are needed";
    const Image &a = frames[0], &b = frames[1];
    if (a.format != b.format || a.width != b.width || a.height != b.height)
        return "the frames differ in size or format";
    if (output.format != a.format) return "the output has another format than the frames";
    if (std::min({a.width, a.height, output.width, output.height}) < 16)
        return "frames and output need at least 16 x 16 pixels";
    Plane<uint8_t> planes[4];
    for (const Image* const image : {&a, &b, &output})
        if (planesOf(*image, planes) != Status::ok) return "an image lacks pixels";
    // The arguments have passed, so only the status is left to tell the cases apart.
    return status == TOV_UNSUPPORTED ? "frames that can't be aligned have to be TOV_NV21"
                                     : "there is no such mode";
}

}  // namespace

const char* hdrReason(int32_t status, const Image* frames, int32_t count, const Image& output) {
    switch (status) {
        case TOV_INVALID:
        case TOV_UNSUPPORTED:
            return wrongArgument(status, frames, count, output);
        case TOV_NO_MEMORY:
            return kNoMemory;
        case kHdrBadFormat:
            return "frames have to be TOV_NV12 or TOV_NV21";
        default:
            return "the engine isn't whole";
    }
}

}  // namespace tov

using tov::isEngine;
using tov::kHdrBadHandle;

const KhdrVersion* KHDR_GetVersion() {
    // Being static, it outlives the call and is shared by all callers; nobody has to free it.
    static const KhdrVersion version = {
        {2, 3, 125235020, 34}, "KHDR_2.3.125235020.34", "12/01/2024", "All rights reserved."};
    return &version;
}

int32_t KHDR_EXP_Init(PlatMemHandle memory, KhdrHandle** engine) {
    if (!engine) return TOV_INVALID;
    void* block = PlatMemAlloc(memory, sizeof(KhdrHandle));
    // On failure *engine isn't written and keeps its old value.
    if (!block) return TOV_NO_MEMORY;
    *engine = new (block) KhdrHandle;
    return TOV_OK;
}

int32_t KHDR_EXP_Uninit(PlatMemHandle memory, KhdrHandle* engine) {
    if (!isEngine(engine)) return kHdrBadHandle;
    engine->magic = 0;
    // Needs the same memory handle as KHDR_EXP_Init, because the block goes back to where it came
    // from.
    PlatMemFree(memory, engine);
    return TOV_OK;
}

int32_t KHDR_SetFaceInfo(KhdrHandle* engine, const KHDR_FACEREF* faces) {
    if (!isEngine(engine)) return kHdrBadHandle;
    // A null pointer keeps the faces set before and still counts as success.
    if (faces) engine->faces = *faces;
    return TOV_OK;
}

int32_t KHDR_SetPortraitImg(KhdrHandle* engine, const __tag_PXFR_OFFSCREEN*) {
    // Only the handle is checked; the image isn't used.
    return isEngine(engine) ? TOV_OK : kHdrBadHandle;
}

int32_t KHDR_SetDepthMap(KhdrHandle* engine, const __tag_PXFR_OFFSCREEN*) {
    return isEngine(engine) ? TOV_OK : kHdrBadHandle;
}

int32_t KHDR_GetCropRect(const KhdrHandle* engine, __tag_rect* crop) {
    if (!isEngine(engine)) return kHdrBadHandle;
    if (!crop) return TOV_INVALID;
    *crop = engine->crop;
    return TOV_OK;
}

int32_t KHDR_Run(PlatMemHandle memory, KhdrHandle* engine, const __tag_PXFR_OFFSCREEN* frames,
                 int32_t frameCount, __tag_PXFR_OFFSCREEN* output, const __tag_KHDR_Param* param,
                 KhdrProgressCallback callback, void* userData) {
    // Without param the mode becomes -1, which the next line refuses.
    const int64_t mode = param ? param->lMode : -1;
    if (mode != 0 && mode != 0x100 && mode != 0x200 && mode != 0x400 && mode != 0x600) return TOV_INVALID;
    if (frameCount != 2) return TOV_INVALID;
    return KHDR2Frame_Run(memory, engine, frames, frameCount, output, param, callback, userData);
}
