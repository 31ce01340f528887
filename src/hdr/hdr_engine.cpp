#include "hdr/hdr_engine.h"

#include <new>

#include "hdr/two_frame.h"
#include "imgproc/image/layout.h"

namespace tov {

struct KhdrHandle {
    static constexpr int32_t kMagic = 2333;
    int32_t magic = kMagic;
    KHDR_FACEREF faces{};
    __tag_rect crop{};
};

namespace {

/// Sides that the stages can work with, and all pixels there.
bool fits(const __tag_PXFR_OFFSCREEN& image) {
    Plane<uint8_t> planes[4];
    return image.width >= 16 && image.height >= 16 && planesOf(image, planes) == Status::ok;
}

bool valid(const KhdrHandle* engine) { return engine && engine->magic == KhdrHandle::kMagic; }

}  // namespace

const KhdrVersion* KHDR_GetVersion() {
    static const KhdrVersion version = {
        {2, 3, 125235020, 34}, "2.3.125235020.34", "12/01/2024", "All rights reserved."};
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
    if (!valid(engine)) return kHdrBadHandle;
    engine->magic = 0;
    PlatMemFree(memory, engine);
    return TOV_OK;
}

int32_t KHDR_SetFaceInfo(KhdrHandle* engine, const KHDR_FACEREF* faces) {
    if (!valid(engine)) return kHdrBadHandle;
    if (faces) engine->faces = *faces;
    return TOV_OK;
}

int32_t KHDR_SetPortraitImg(KhdrHandle* engine, const __tag_PXFR_OFFSCREEN*) {
    return valid(engine) ? TOV_OK : kHdrBadHandle;
}

int32_t KHDR_SetDepthMap(KhdrHandle* engine, const __tag_PXFR_OFFSCREEN*) {
    return valid(engine) ? TOV_OK : kHdrBadHandle;
}

int32_t KHDR_GetCropRect(const KhdrHandle* engine, __tag_rect* crop) {
    if (!valid(engine)) return kHdrBadHandle;
    if (!crop) return TOV_INVALID;
    *crop = engine->crop;
    return TOV_OK;
}

int32_t KHDR_Run(KhdrHandle* engine, const __tag_PXFR_OFFSCREEN* frames, int32_t count,
                 __tag_PXFR_OFFSCREEN* output, const __tag_KHDR_Param* param) {
    if (!frames || !output || !param || count != 2) return TOV_INVALID;
    const int64_t type = param->lMode;
    if (type != 0 && type != 0x100 && type != 0x200 && type != 0x400 && type != 0x600) return TOV_INVALID;
    if (!valid(engine)) return kHdrBadHandle;
    if (frames[0].format != TOV_NV12 && frames[0].format != TOV_NV21) return kHdrBadFormat;
    if (!fits(frames[0]) || !fits(frames[1]) || !fits(*output) || frames[1].format != frames[0].format ||
        frames[1].width != frames[0].width || frames[1].height != frames[0].height)
        return TOV_INVALID;
    return code(KHDR2Frame_Run(frames, *param, engine->faces, *output, engine->crop));
}

}  // namespace tov
