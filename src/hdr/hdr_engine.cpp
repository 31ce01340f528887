#include "hdr/hdr_engine.h"

#include <new>

using tov::isEngine;
using tov::kHdrBadHandle;

const KhdrVersion* KHDR_GetVersion() {
    static const KhdrVersion version = {
        {2, 3, 125235020, 34}, "KHDR_2.3.125235020.34", "12/01/2024", "All rights reserved."};
    return &version;
}

int32_t KHDR_EXP_Init(PlatMemHandle memory, KhdrHandle** engine) {
    if (!engine) return TOV_INVALID;
    void* block = PlatMemAlloc(memory, sizeof(KhdrHandle));
    if (!block) return TOV_NO_MEMORY;
    *engine = new (block) KhdrHandle;
    return TOV_OK;
}

int32_t KHDR_EXP_Uninit(PlatMemHandle memory, KhdrHandle* engine) {
    if (!isEngine(engine)) return kHdrBadHandle;
    engine->magic = 0;
    PlatMemFree(memory, engine);
    return TOV_OK;
}

int32_t KHDR_SetFaceInfo(KhdrHandle* engine, const KHDR_FACEREF* faces) {
    if (!isEngine(engine)) return kHdrBadHandle;
    if (faces) engine->faces = *faces;
    return TOV_OK;
}

int32_t KHDR_SetPortraitImg(KhdrHandle* engine, const __tag_PXFR_OFFSCREEN*) {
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
    const int64_t mode = param ? param->lMode : -1;
    if (mode != 0 && mode != 0x100 && mode != 0x200 && mode != 0x400 && mode != 0x600) return TOV_INVALID;
    if (frameCount != 2) return TOV_INVALID;
    return KHDR2Frame_Run(memory, engine, frames, frameCount, output, param, callback, userData);
}
