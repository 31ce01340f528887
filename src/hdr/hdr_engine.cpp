#include "hdr/hdr_engine.h"

#include <new>

namespace tov {

struct HdrEngine {
    static constexpr int32_t kMagic = 2333;
    int32_t magic = kMagic;
    bool hasFaces = false;
    KHDR_FACEREF faces{};
    __tag_rect crop{};
};

namespace {

bool valid(const HdrEngine* engine) { return engine && engine->magic == HdrEngine::kMagic; }

}  // namespace

const TovZvkpVersion* KHDR_GetVersion() {
    static const TovZvkpVersion version = {
        {2, 3, 125235020, 34}, "2.3.125235020.34", "12/01/2024", "All rights reserved."};
    return &version;
}

int32_t KHDR_EXP_Init(PlatMemHandle memory, HdrEngine** engine) {
    if (!engine) return TOV_INVALID;
    void* block = PlatMemAlloc(memory, sizeof(HdrEngine));
    if (!block) return TOV_NO_MEMORY;
    *engine = new (block) HdrEngine;
    return TOV_OK;
}

int32_t KHDR_EXP_Uninit(PlatMemHandle memory, HdrEngine* engine) {
    if (!valid(engine)) return kHdrBadHandle;
    engine->magic = 0;
    PlatMemFree(memory, engine);
    return TOV_OK;
}

int32_t KHDR_SetFaceInfo(HdrEngine* engine, const KHDR_FACEREF* faces) {
    if (!valid(engine)) return kHdrBadHandle;
    engine->hasFaces = true;
    if (faces) engine->faces = *faces;
    return TOV_OK;
}

int32_t KHDR_SetPortraitImg(HdrEngine* engine, const __tag_PXFR_OFFSCREEN*) {
    return valid(engine) ? TOV_OK : kHdrBadHandle;
}

int32_t KHDR_SetDepthMap(HdrEngine* engine, const __tag_PXFR_OFFSCREEN*) {
    return valid(engine) ? TOV_OK : kHdrBadHandle;
}

int32_t KHDR_GetCropRect(const HdrEngine* engine, __tag_rect* crop) {
    if (!valid(engine)) return kHdrBadHandle;
    if (!crop) return TOV_INVALID;
    *crop = engine->crop;
    return TOV_OK;
}

int32_t KHDR_Run(PlatMemHandle, HdrEngine* engine, const __tag_PXFR_OFFSCREEN* frames, int32_t count,
                 __tag_PXFR_OFFSCREEN* output, const __tag_KHDR_Param* param) {
    if (!valid(engine)) return kHdrBadHandle;
    if (!frames || !output || !param || count != 2) return TOV_INVALID;
    const auto type = static_cast<uint32_t>(param->cameraType);
    const uint32_t camera = type >> 8 | type << 24;
    const bool known = camera == 0 || camera == 1 || camera == 2 || camera == 4 || camera == 6;
    return known ? TOV_UNSUPPORTED : TOV_INVALID;
}

}  // namespace tov
