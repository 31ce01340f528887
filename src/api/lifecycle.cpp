#include <new>

#include "api/handle.h"

namespace {

using Handle = _tag_TOV_ZVKP_Handle;

int32_t create(Handle& h, int32_t mode) {
    h.mode = mode == 17 ? 2 : mode;
    if (const int32_t status = TOVZVK_Init(&h.engine, h.mode)) return status;
    constexpr uint32_t kPortraits = 60;
    TOVZVK_InitDeepPortraitSegmentationEngine(h.engine, kPortraits);  // pictures without people do without it
    TOVZVK_SetPortraitSegmentationParallelMode(h.engine, 2);
    if (const auto status = tov::KFD_InitialFaceEngine(nullptr, &h.faceDetector, 8, 16, Handle::kMostFaces);
        status != tov::Status::ok)
        return code(status);
    return code(tov::Tovalin_HBD_InitEngine(nullptr, &h.bodyDetector));
}

}  // namespace

const TovZvkpVersion* TOV_ZVKP_GetVersion() {
    static const TovZvkpVersion version = {
        {1, 6, 12523, 74}, "1.6.12523.74", __DATE__, "All rights reserved."};
    return &version;
}

int32_t TOV_ZVKP_GetDefaultParam(_tag_TOV_ZVKP_PARAM* param) {
    if (!param) return TOV_INVALID;
    *param = {};
    return TOV_OK;
}

int32_t TOV_ZVKP_Init(Handle** handle, int32_t mode) {
    if (!handle) return TOV_INVALID;
    *handle = new (std::nothrow) Handle;
    if (!*handle) return TOV_NO_MEMORY;
    const int32_t status = create(**handle, mode);
    if (status != TOV_OK) TOV_ZVKP_Uninit(handle);
    return status;
}

int32_t TOV_ZVKP_Uninit(Handle** handle) {
    if (!handle || !*handle) return TOV_OK;
    Handle& h = **handle;
    if (h.engine) TOVZVK_Uninit(&h.engine);
    (void)tov::KFD_UninitialFaceEngine(nullptr, h.faceDetector);
    if (h.bodyDetector) (void)tov::Tovalin_HBD_UinitEngine(nullptr, &h.bodyDetector);
    delete *handle;
    *handle = nullptr;
    return TOV_OK;
}

int32_t TOV_ZVKP_Reset(Handle* handle) {
    if (!handle) return TOV_INVALID;
    handle->calibrated = false;
    return TOVZVK_Reset(handle->engine);
}
