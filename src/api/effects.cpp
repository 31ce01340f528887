// What a host sets once for all pictures that follow.
#include <algorithm>
#include <cstring>

#include "api/refocus.h"
#include "engine/context/log.h"
#include "tovalin/toolkit/crypto.h"

namespace {

using Handle = _tag_TOV_ZVKP_Handle;
using Image = __tag_PXFR_OFFSCREEN;

/// Ends the exported function `call`, which sets one field.
int32_t set(Handle* handle, int32_t Zorvane_Param_Image::*field, uint32_t value,
            const char* call = __builtin_FUNCTION()) {
    // The default argument is evaluated where set is called, so `call` is the name of the exported
    // function and the refusal names that one, not this helper.
    if (!handle) return tov::refuseNull(call);
    handle->params.*field = static_cast<int32_t>(value);
    return TOV_OK;
}

constexpr int kMaskSide = 142;

/// A square gray image over samples without gaps.
Image grayImage(const tov::Buf<uint8_t>& samples, int width, int height) {
    // The image only points at the samples, so the buffer must outlive it. The pitch equals the
    // width because there are no gaps.
    return {TOV_GRAY8, width, height, {samples.data()}, {width}};
}

// Takes the mask that the tuning names in place of the host's. The file holds bare samples, with
// its size given by the tuning.
int32_t setMaskFromFile(Handle& h) {
    const int width = h.tuning.maskWidth, height = h.tuning.maskHeight;
    const tov::Buf<uint8_t> file = tov::CMyUtils::ReadFileStream(h.tuning.maskFile);
    // Without a usable file the engine's mask stays as it was, and that counts as success. The
    // product is taken in 64 bits so that large sizes can't overflow; 142 x 142 needs 20164 bytes,
    // and more are ignored.
    if (width < 1 || height < 1 || file.size() < int64_t{width} * height) return TOV_OK;  // none
    const Image mask = grayImage(file, width, height);
    return TOVZVK_SetVyrBokehMask(h.engine, &mask);
}

}  // namespace

int32_t TOV_ZVKP_SetFilterMode(Handle* h, uint32_t look) {
    // As the value is unsigned, a host's -1 arrives as 4294967295 and is refused too.
    if (look > 12) return tov::refuse(TOV_INVALID, "looks are 0 to 12");
    return set(h, &Zorvane_Param_Image::filterMode, look);
}

// Stored as a fraction: 50 becomes 0.5. The field is a float, so this can't go through set(),
// which writes int32_t fields.
int32_t TOV_ZVKP_SetFilterIntensity(Handle* handle, int32_t percent) {
    if (!handle) return tov::refuseNull();
    handle->params.filterIntensity = static_cast<float>(percent) / 100.0f;
    return TOV_OK;
}

// Two fields change together: the mode becomes 2 for a nonzero `on`, while addNoise keeps the
// number as given. The null test is needed here because set() refuses a null handle only
// afterwards.
int32_t TOV_ZVKP_SetNoiseOnOff(Handle* h, uint32_t on) {
    if (h) h->params.nAddNoiseMode = on ? 2 : 0;
    return set(h, &Zorvane_Param_Image::addNoise, on);
}

int32_t TOV_ZVKP_SetNoiseLevel(Handle* h, uint32_t level) {
    // 0 is no level; noise is turned off with TOV_ZVKP_SetNoiseOnOff.
    if (level != 1 && level != 2) return tov::refuse(TOV_INVALID, "noise has level 1 or 2");
    return set(h, &Zorvane_Param_Image::noiseLevel, level);
}

// Values beyond the range are lowered, not refused: a level of 9 becomes 5, a brightness of 300
// becomes 255.
int32_t TOV_ZVKP_SetShineParam(Handle* h, uint32_t level, uint32_t brightness) {
    if (h) h->params.nShineThres = static_cast<int32_t>(std::min(level, 5u));
    return set(h, &Zorvane_Param_Image::nShineLevel, std::min(brightness, 255u));
}

int32_t TOV_ZVKP_SetCurrentISO(Handle* h, int32_t iso) {
    // The cast to unsigned is undone in set(), so a negative number is stored unchanged.
    return set(h, &Zorvane_Param_Image::iso, static_cast<uint32_t>(iso));
}

int32_t TOV_ZVKP_SetFullWeakBlur(Handle* h, uint32_t level) {
    if (level > 4) return tov::refuse(TOV_INVALID, "levels are 0 to 4");
    return set(h, &Zorvane_Param_Image::bInputWeakBlurSize, level);
}

// The camera's number isn't stored; only the handle is checked.
int32_t TOV_ZVKP_SetCameraID(Handle* handle, uint32_t) { return handle ? TOV_OK : tov::refuseNull(); }

int32_t TOV_ZVKP_SetRefocusEffectMode(Handle* handle, uint32_t mode) {
    if (!handle) return tov::refuseNull();
    // When the tuning overrides effects, the host's mode is dropped and the call still succeeds.
    // The mode is stored in the tuning, not in the parameters, and is capped so that it stays a
    // positive 32-bit number.
    if (!handle->tuning.overrideEffects) handle->tuning.effectMode = std::min<int64_t>(mode, INT32_MAX);
    return TOV_OK;
}

// ---- the shape of highlights ----

int32_t TOV_ZVKP_SetVyrBokehDegree(Handle* handle, uint32_t degree) {
    if (!handle) return tov::refuseNull();
    // Under the override the degree isn't even checked, so one that the engine would refuse
    // succeeds here.
    if (handle->tuning.overrideEffects) return TOV_OK;
    const int32_t status = TOVZVK_SetVyrBokehDegree(handle->engine, degree);
    return status == TOV_OK ? status : tov::refuse(status, "quarter turns are 0 to 3");
}

int32_t TOV_ZVKP_SetVyrBokehMask(Handle* handle, const Image* mask) {
    if (!handle || !mask) return tov::refuseNull();
    // Under the override the host's mask is only tested for null; its samples aren't used.
    const int32_t status = handle->tuning.overrideEffects ? setMaskFromFile(*handle)
                                                          : TOVZVK_SetVyrBokehMask(handle->engine, mask);
    if (status == TOV_OK) return status;
    return tov::refuse(
        status, status == TOV_NO_MEMORY ? tov::kNoMemory : "this is no mask of 71 x 71 or 142 x 142 samples");
}

int32_t TOV_ZVKP_SetVyrBokehMaskKey(Handle* handle, const char* key) {
    if (!handle || !key) return tov::refuseNull();
    // The length must be exact, since copy_n reads 16 characters whatever the string holds. The
    // closing zero isn't copied: the handle's array has a 17th element that stays zero.
    if (std::strlen(key) != Handle::kMaskKeyLength)
        return tov::refuse(TOV_INVALID, "a key has 16 characters");
    std::copy_n(key, Handle::kMaskKeyLength, handle->maskKey);
    return TOV_OK;
}

// Decodes with the key held at the time of the call, so a new key must be set before the mask and
// doesn't change one already set.
int32_t TOV_ZVKP_SetEncodedVyrBokehMask(Handle* handle, const uint8_t* data, uint32_t length) {
    if (!data || length == 0) return tov::refuse(-1, "there are no data");
    if (!handle) return tov::refuseNull();
    constexpr int kSamples = kMaskSide * kMaskSide;
    // The output holds 142 x 142 = 20164 samples, so longer data are refused before decoding.
    if (length > kSamples) return tov::refuse(TOV_INVALID, "more data than 142 x 142 samples");
    TOV_QMFW::IQMFWEncryption* cipher = nullptr;
    if (Create_Encryption_Obj(0, &cipher) != 0) return tov::refuse(-1, tov::kNoMemory);
    // Zeroed, so samples that the decoder doesn't write are 0 rather than leftovers.
    const auto samples = tov::Buf<uint8_t>::zeroed(kSamples);
    if (samples)
        cipher->DecryptData(reinterpret_cast<const char*>(data), length, handle->maskKey,
                            Handle::kMaskKeyLength, reinterpret_cast<char*>(samples.data()), 0);
    // Released before the memory check, so that the cipher isn't leaked when the samples couldn't
    // be allocated.
    cipher->Release();
    if (!samples) return tov::refuse(TOV_NO_MEMORY, tov::kNoMemory);
    const Image mask = grayImage(samples, kMaskSide, kMaskSide);
    // Goes through the public setter, so under the override the tuning's file replaces the decoded
    // mask here as well.
    return TOV_ZVKP_SetVyrBokehMask(handle, &mask);
}

int32_t TOV_ZVKP_SetVyrBokehParams() { return tov::refuse(TOV_INVALID, "this function is reserved"); }

// ---- without rendering ----

int32_t TOV_ZVKP_GetDepthMaskForNLX(Handle* handle, const uint8_t* data, int32_t size, const Image* source,
                                    const Zorvane_Param_Image* params,
                                    const _tag_TOV_ZVK_METADATA_INTER* metadata, const Image* mask) {
    constexpr char kRequest[] = "Depth mask";
    if (!handle || !data || !source || !params || !metadata || !mask) return tov::refuseNull(kRequest);
    if (size < 1) return tov::refuse(TOV_INVALID, "the stored depth is empty", kRequest);
    tov::StoredDepth depth;
    // The engine is asked only if the stored depth opens; otherwise that status goes straight to
    // the reasons below.
    tov::Status status = depth.open(data, size);
    if (status == tov::Status::ok) {
        // Sets the caller's parameters on the engine, not those collected in the handle.
        tov::SetRefocusParams(handle->engine, *params);
        const _tag_REFOCUS_PARAM request = {metadata->focus.x, metadata->focus.y, params->i32BlurIntensity};
        status = static_cast<tov::Status>(
            TOVZVK_GetDepthMaskForNLX(handle->engine, depth.data(), depth.size(), source, &request, mask));
    }
    // The reasons must be attached before logOutcome runs. The results are dropped because the
    // status itself doesn't change.
    if (status == tov::Status::invalid)
        (void)because(*handle->engine, status, "the picture is empty, or the mask not whole");
    if (status == tov::Status::badDisparity)
        (void)because(*handle->engine, status, "there is no depth, or the stored one is damaged");
    logOutcome(*handle->engine, kRequest, status);
    return code(status);
}

// Checks the pointers and leaves the data untouched; success means only that none of the four was
// null.
int32_t TOV_ZVKP_Enhancement(Handle* handle, const void* first, const void* second, const void* third,
                             const uint8_t*, int32_t) {
    return handle && first && second && third ? TOV_OK : tov::refuseNull();
}
