// What a host sets once for all pictures that follow.
#include <algorithm>
#include <cstring>

#include "api/refocus.h"
#include "engine/context/log.h"
#include "tovalin/toolkit/crypto.h"

namespace {

using Handle = _tag_TOV_ZVKP_Handle;
using Image = __tag_PXFR_OFFSCREEN;

int32_t set(Handle* handle, int32_t Zorvane_Param_Image::*field, uint32_t value, bool accepted = true) {
    if (!handle || !accepted) return TOV_INVALID;
    handle->params.*field = static_cast<int32_t>(value);
    return TOV_OK;
}

constexpr int kMaskSide = 142;

/// A square gray image over samples without gaps.
Image grayImage(const tov::Buf<uint8_t>& samples, int width, int height) {
    return {TOV_GRAY8, width, height, {samples.data()}, {width}};
}

int32_t setMaskFromFile(Handle& h) {
    const int width = h.tuning.maskWidth, height = h.tuning.maskHeight;
    const tov::Buf<uint8_t> file = tov::CMyUtils::ReadFileStream(h.tuning.maskFile);
    if (width < 1 || height < 1 || file.size() < int64_t{width} * height) return TOV_OK;  // none
    const Image mask = grayImage(file, width, height);
    return TOVZVK_SetVyrBokehMask(h.engine, &mask);
}

}  // namespace

int32_t TOV_ZVKP_SetFilterMode(Handle* h, uint32_t look) {
    return set(h, &Zorvane_Param_Image::filterMode, look, look <= 12);
}

int32_t TOV_ZVKP_SetFilterIntensity(Handle* handle, int32_t percent) {
    if (!handle) return TOV_INVALID;
    handle->params.filterIntensity = static_cast<float>(percent) / 100.0f;
    return TOV_OK;
}

int32_t TOV_ZVKP_SetNoiseOnOff(Handle* h, uint32_t on) {
    set(h, &Zorvane_Param_Image::nAddNoiseMode, on ? 2 : 0);
    return set(h, &Zorvane_Param_Image::addNoise, on);
}

int32_t TOV_ZVKP_SetNoiseLevel(Handle* h, uint32_t level) {
    return set(h, &Zorvane_Param_Image::noiseLevel, level, level == 1 || level == 2);
}

int32_t TOV_ZVKP_SetShineParam(Handle* h, uint32_t level, uint32_t brightness) {
    set(h, &Zorvane_Param_Image::nShineThres, std::min(level, 5u));
    return set(h, &Zorvane_Param_Image::nShineLevel, std::min(brightness, 255u));
}

int32_t TOV_ZVKP_SetCurrentISO(Handle* h, int32_t iso) {
    return set(h, &Zorvane_Param_Image::iso, static_cast<uint32_t>(iso));
}

int32_t TOV_ZVKP_SetFullWeakBlur(Handle* h, uint32_t level) {
    return set(h, &Zorvane_Param_Image::bInputWeakBlurSize, level, level <= 4);
}

int32_t TOV_ZVKP_SetCameraID(Handle* handle, uint32_t) { return handle ? TOV_OK : TOV_INVALID; }

int32_t TOV_ZVKP_SetRefocusEffectMode(Handle* handle, uint32_t mode) {
    if (!handle) return TOV_INVALID;
    if (!handle->tuning.overrideEffects) handle->tuning.effectMode = std::min<int64_t>(mode, INT32_MAX);
    return TOV_OK;
}

// ---- the shape of highlights ----

int32_t TOV_ZVKP_SetVyrBokehDegree(Handle* handle, uint32_t degree) {
    if (!handle) return TOV_INVALID;
    return handle->tuning.overrideEffects ? TOV_OK : TOVZVK_SetVyrBokehDegree(handle->engine, degree);
}

int32_t TOV_ZVKP_SetVyrBokehMask(Handle* handle, const Image* mask) {
    if (!handle || !mask) return TOV_INVALID;
    return handle->tuning.overrideEffects ? setMaskFromFile(*handle)
                                          : TOVZVK_SetVyrBokehMask(handle->engine, mask);
}

int32_t TOV_ZVKP_SetVyrBokehMaskKey(Handle* handle, const char* key) {
    if (!handle || !key || std::strlen(key) != Handle::kMaskKeyLength) return TOV_INVALID;
    std::copy_n(key, Handle::kMaskKeyLength, handle->maskKey);
    return TOV_OK;
}

int32_t TOV_ZVKP_SetEncodedVyrBokehMask(Handle* handle, const uint8_t* data, uint32_t length) {
    if (!data || length == 0) return -1;
    if (!handle) return TOV_INVALID;
    constexpr int kSamples = kMaskSide * kMaskSide;
    if (length > kSamples) return TOV_INVALID;
    TOV_QMFW::IQMFWEncryption* cipher = nullptr;
    if (Create_Encryption_Obj(0, &cipher) != 0) return -1;
    const auto samples = tov::Buf<uint8_t>::zeroed(kSamples);
    int32_t status = TOV_NO_MEMORY;
    if (samples) {
        cipher->DecryptData(reinterpret_cast<const char*>(data), length, handle->maskKey,
                            Handle::kMaskKeyLength, reinterpret_cast<char*>(samples.data()), 0);
        const Image mask = grayImage(samples, kMaskSide, kMaskSide);
        status = TOV_ZVKP_SetVyrBokehMask(handle, &mask);
    }
    cipher->Release();
    return status;
}

int32_t TOV_ZVKP_SetVyrBokehParams() { return TOV_INVALID; }

// ---- without rendering ----

int32_t TOV_ZVKP_GetDepthMaskForNLX(Handle* handle, const uint8_t* data, int32_t size, const Image* source,
                                    const Zorvane_Param_Image* params,
                                    const _tag_TOV_ZVK_METADATA_INTER* metadata, const Image* mask) {
    if (!handle || !data || size < 1 || !source || !params || !metadata || !mask) return TOV_INVALID;
    tov::StoredDepth depth;
    tov::Status status = depth.open(data, size);
    if (status == tov::Status::ok) {
        tov::SetRefocusParams(handle->engine, *params);
        const _tag_REFOCUS_PARAM request = {metadata->focus.x, metadata->focus.y, params->i32BlurIntensity};
        status = static_cast<tov::Status>(
            TOVZVK_GetDepthMaskForNLX(handle->engine, depth.data(), depth.size(), source, &request, mask));
    }
    logOutcome(*handle->engine, "Depth mask", status);
    return code(status);
}

int32_t TOV_ZVKP_Enhancement(Handle* handle, const void* first, const void* second, const void* third,
                             const uint8_t*, int32_t) {
    return handle && first && second && third ? TOV_OK : TOV_INVALID;
}
