#include <algorithm>

#include "api/depth_container.h"
#include "api/handle.h"
#include "imgproc/image/image.h"

namespace {

using Handle = _tag_TOV_ZVKP_Handle;
using Image = __tag_PXFR_OFFSCREEN;

/// Random grain by level; the engine's own without a known one.
void setNoise(TovZvkContext* engine, const tov::EffectSettings& e) {
    TOVZVK_SetAddNoiseMode(engine, e.addNoise ? 2 : 0);
    if (!e.addNoise) return;
    TOVZVK_SetAddRandomNoiseParam(engine, 1, 1, e.noiseLevel == 1 ? 0.7f : 1.0f, 0.0f);
}

void setEffects(const Handle& h) {
    const tov::EffectSettings& e = h.effects;
    TOVZVK_SetBokehCurveParam(h.engine, e.bokehCurve);
    TOVZVK_SetForegroundBlurScale(h.engine, e.foregroundBlurScale);
    TOVZVK_SetMaxForegroundBlurScale(h.engine, e.maxForegroundBlurScale);
    TOVZVK_SetRemoveLargeShineAreaParam(h.engine, 2, 15, 3.0f, 3.0f, 0.45f, 20);
    setNoise(h.engine, e);
    TOVZVK_SetShineParma(h.engine, e.shineLevel, e.shineBrightness);
    // Noise would pass for lights, and blurring twice smooths it better.
    const bool noisy = e.iso > 50;
    TOVZVK_SetRemoveLargeShineArea(h.engine, noisy);
    TOVZVK_SetRefocusMethod(h.engine, noisy ? 2 : 1);
}

bool isEmpty(const __tag_rect& r) { return r.right <= r.left || r.bottom <= r.top; }

/// The crop rectangle with even corners, and with the picture's proportions.
__tag_rect fitCrop(const __tag_rect& crop, const Image& image) {
    const int left = crop.left & ~1, top = crop.top & ~1;
    int64_t width = crop.right - left + 1, height = crop.bottom - top + 1;
    if (width * image.height > height * image.width)
        width = height * image.width / image.height;
    else
        height = width * image.height / image.width;
    return {left, top, left + static_cast<int>(width & ~7), top + static_cast<int>(height & ~1)};
}

int32_t renderScaled(const Handle& h, const uint8_t* depth, int32_t depthSize, const Image& source,
                     const _tag_REFOCUS_PARAM& request, const Image& destination) {
    if (source.format != TOV_NV12 && source.format != TOV_NV21) return TOV_UNSUPPORTED;
    const bool cropped = !isEmpty(h.crop);
    if (cropped &&
        (h.crop.left < 0 || h.crop.top < 0 || h.crop.right >= source.width || h.crop.bottom >= source.height))
        return TOV_INVALID;

    Image picture{};
    picture.format = source.format;
    picture.width = source.width;
    picture.height = source.height;
    if (!PxfrOffscreenUtils::AllocPxfrOffScreen(&picture, 0)) return TOV_NO_MEMORY;
    int32_t status = TOVZVK_DoRefocus(h.engine, depth, depthSize, &source, &request, &picture);
    if (status != TOV_INVALID && status != TOV_BAD_DISPARITY) {
        Image view = picture;
        if (cropped) {
            const __tag_rect part = fitCrop(h.crop, picture);
            view.width = part.right - part.left;
            view.height = part.bottom - part.top;
            view.planes[0] += static_cast<ptrdiff_t>(part.top) * view.pitches[0] + part.left;
            view.planes[1] += static_cast<ptrdiff_t>(part.top / 2) * view.pitches[1] + part.left;
        }
        Image to = destination;
        status = TOVZVK_ImageResizeCubic2X(h.engine, &view, &to);
    }
    PlatMemFree(nullptr, picture.planes[0]);
    return status;
}

int32_t render(const Handle& h, const uint8_t* depth, int32_t depthSize, const Image& source,
               const _tag_REFOCUS_PARAM& request, const Image& destination) {
    if (source.width != destination.width || source.height != destination.height || !isEmpty(h.crop))
        return renderScaled(h, depth, depthSize, source, request, destination);
    const int32_t status = TOVZVK_DoRefocus(h.engine, depth, depthSize, &source, &request, &destination);
    // Everything else has left the unblurred picture in the destination.
    return status == TOV_INVALID || status == TOV_BAD_DISPARITY || status == TOV_UNSUPPORTED ? status
                                                                                             : TOV_OK;
}

}  // namespace

int32_t TOV_ZVKP_Process(Handle* handle, const uint8_t* depth, int32_t depthSize, const Image* source,
                         const _tag_TOV_ZVKP_REFOCUS_PARAM* param, const Image* destination) {
    if (!handle || !depth || depthSize < 1 || !source || !param || !destination) return TOV_INVALID;
    Handle& h = *handle;
    tov::Buf<uint8_t> unpacked;
    if (tov::isContainer(depth, depthSize)) {
        const int32_t size = tov::blobSizeIn(depth, depthSize);
        if (size == 0) return TOV_BAD_DISPARITY;
        unpacked = tov::Buf<uint8_t>::alloc(size);
        if (!unpacked) return TOV_NO_MEMORY;
        if (const auto s = tov::decodeDepth(depth, depthSize, unpacked.data()); s != tov::Status::ok)
            return code(s);
        depth = unpacked.data();
        depthSize = size;
    }
    setEffects(h);
    const int32_t status = render(h, depth, depthSize, *source,
                                  {param->focusX, param->focusY, param->blurIntensity}, *destination);
    h.crop = {};
    return status;
}

int32_t TOV_ZVKP_SetCropRect(Handle* handle, const __tag_rect* rect) {
    if (!handle || !rect) return TOV_INVALID;
    handle->crop = *rect;
    return TOV_OK;
}

int32_t TOV_ZVKP_SetCurrentISO(Handle* handle, int32_t iso) {
    if (!handle) return TOV_INVALID;
    handle->effects.iso = iso;
    return TOV_OK;
}

int32_t TOV_ZVKP_SetNoiseOnOff(Handle* handle, uint32_t on) {
    if (!handle) return TOV_INVALID;
    handle->effects.addNoise = on != 0;
    return TOV_OK;
}

int32_t TOV_ZVKP_SetNoiseLevel(Handle* handle, uint32_t level) {
    if (!handle) return TOV_INVALID;
    handle->effects.noiseLevel = level;
    return TOV_OK;
}

int32_t TOV_ZVKP_SetShineParam(Handle* handle, uint32_t level, uint32_t brightness) {
    if (!handle) return TOV_INVALID;
    handle->effects.shineLevel = static_cast<int32_t>(std::min(level, 5u));
    handle->effects.shineBrightness = static_cast<int32_t>(std::min(brightness, 255u));
    return TOV_OK;
}

int32_t TOV_ZVKP_SetVyrBokehMask(Handle* handle, const Image* mask) {
    return handle ? TOVZVK_SetVyrBokehMask(handle->engine, mask) : TOV_INVALID;
}

int32_t TOV_ZVKP_SetVyrBokehDegree(Handle* handle, uint32_t degree) {
    return handle ? TOVZVK_SetVyrBokehDegree(handle->engine, degree) : TOV_INVALID;
}
