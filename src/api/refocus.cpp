/*
 * Renders a picture refocused with a stored depth, then cuts and scales it to the host's image
 * where needed. Both processing entry points end in TOV_ZVKP_Process_Inter, which opens the depth,
 * picks the focus point, hands the settings to the engine and passes a request of references down
 * to the renderer. With equal sizes and no crop the engine draws straight into the destination;
 * otherwise it draws a temporary picture, and a part of that goes through the resizer. The crop
 * lives in the handle: it has to be set before the picture it is meant for, and rendering clears
 * it even on failure.
 */
#include "api/refocus.h"

#include <algorithm>

#include "api/dumps.h"
#include "api/whole.h"
#include "engine/context/log.h"
#include "engine/refocus.h"
#include "imgproc/image/image.h"
#include "imgproc/image/layout.h"
#include "imgproc/resize/bicubic_2x.h"

namespace {

using tov::Status;
using tov::StoredDepth;
using Handle = _tag_TOV_ZVKP_Handle;
using Image = __tag_PXFR_OFFSCREEN;
using Params = Zorvane_Param_Image;
using Metadata = _tag_TOV_ZVK_METADATA_INTER;
using Request = tov::PictureRequest;

constexpr char kRequest[] = "Picture";

// Without addNoise the mode is 0, whatever nAddNoiseMode holds, and no noise parameters follow.
void setNoise(TovZvkContext* engine, const Params& p) {
    const int32_t mode = p.addNoise ? p.nAddNoiseMode : 0;
    if (mode < 0 || mode > 2) return;  // the engine's own stays
    TOVZVK_SetAddNoiseMode(engine, static_cast<uint32_t>(mode));
    if (mode == 1) {
        TOVZVK_SetAddNoiseParam(engine, static_cast<uint32_t>(p.noiseThreshold),
                                static_cast<uint32_t>(p.noiseRadius));
    } else if (mode == 2 && (p.noiseLevel == 1 || p.noiseLevel == 2)) {
        // Levels 1 and 2 are presets that replace the host's four random noise fields; they differ
        // in intensity alone, 0.7 or 1.0.
        TOVZVK_SetAddRandomNoiseParam(engine, 1, 1, p.noiseLevel == 1 ? 0.7f : 1.0f, 0.0f);
    } else if (mode == 2) {
        TOVZVK_SetAddRandomNoiseParam(engine, p.bAddedToFullImg, static_cast<uint32_t>(p.nRandomNoiseMode),
                                      p.fRandomNoiseIntensity, p.fRandomNoiseAcceptTh);
    }
}

/// The point to focus on. Cuts the focus rectangle to the picture.
__tag_point focusOf(Metadata& metadata, const Image& source) {
    if (!metadata.focusRectValid) return metadata.focus;
    // A reference, so the cut is written back: the portrait filter and the input dump get the cut
    // rectangle too.
    __tag_rect& r = metadata.focusRect;
    r = {std::max(r.left, 0), std::max(r.top, 0), std::min(r.right, source.width - 1),
         std::min(r.bottom, source.height - 1)};
    // A rectangle wholly outside the picture comes out of the cut inverted, and the plain focus
    // point serves instead.
    if (r.right <= r.left || r.bottom <= r.top) return metadata.focus;
    // In a 1000 x 800 picture {-10, 20, 109, 80} is cut to {0, 20, 109, 80}, which puts the focus
    // at (54, 50).
    return {(r.left + r.right) / 2, (r.top + r.bottom) / 2};
}

// For a crop, whose right and bottom are inclusive, a single row or column counts as empty too,
// which means no crop.
bool isEmpty(const __tag_rect& r) { return r.right <= r.left || r.bottom <= r.top; }

/// The crop rectangle with even corners, and with the picture's proportions.
__tag_rect fitCrop(const __tag_rect& crop, const Image& image) {
    // The longer side is shortened to the picture's proportions. For a 4000 x 3000 picture, {101,
    // 51, 1300, 650} starts at (100, 50) with 1201 x 601 pixels; the width becomes 601 * 4000 /
    // 3000 = 801, and rounding leaves 800 x 600.
    const int left = crop.left & ~1, top = crop.top & ~1;
    int64_t width = crop.right - left + 1, height = crop.bottom - top + 1;
    if (width * image.height > height * image.width)
        width = height * image.width / image.height;
    else
        height = width * image.height / image.width;
    // Right and bottom are exclusive from here on, unlike in the crop that came in. A width below
    // 8 rounds down to 0.
    return {left, top, left + static_cast<int>(width & ~7), top + static_cast<int>(height & ~1)};
}

/// Renders at the source's size. With a flat depth the source comes unblurred.
Status render(Handle& h, const Request& request, const Image& destination) {
    if (request.params.filterMode >= 1 && !tov::isNv12OrNv21(destination))
        return because(*h.engine, Status::unsupported,
                       "a look for format %#x, where it takes TOV_NV12 or TOV_NV21", destination.format);
    const _tag_REFOCUS_PARAM param = {request.focus.x, request.focus.y, request.params.i32BlurIntensity};
    const Status status = tov::refocusPicture(*h.engine, request.depth.data(), request.depth.size(),
                                              request.source, param, destination);
    // A flat depth counts as success: the look is still applied, and its status is the one
    // returned.
    if (status != Status::ok && status != Status::flatDepth) return status;
    return PortraitLight_FilterProcess(h, request, destination);
}

/// The part of the source that the host wants. All that can be refused is refused here, before the picture is
/// rendered.
Status choosePart(Handle& h, const Image& source, const Image& destination, __tag_rect& part) {
    TovZvkContext& engine = *h.engine;
    if (!tov::isNv12OrNv21(source) || destination.format != source.format)
        return because(engine, Status::unsupported,
                       "formats %#x and %#x, where cropping and scaling need TOV_NV12 or TOV_NV21 for both",
                       source.format, destination.format);
    part = {0, 0, source.width, source.height};
    if (!isEmpty(h.crop)) {
        // Inclusive edges: right may be at most width - 1, hence >= here.
        if (h.crop.left < 0 || h.crop.top < 0 || h.crop.right >= source.width ||
            h.crop.bottom >= source.height)
            return because(engine, Status::invalid, "the crop rectangle reaches out of the picture");
        part = fitCrop(h.crop, source);
    }
    const int width = part.right - part.left, height = part.bottom - part.top;
    const bool sameSize = width == destination.width && height == destination.height;
    // The least side matters only for scaling; a part that already has the destination's size may
    // be smaller.
    if (!sameSize && std::min({width, height, destination.width, destination.height}) < tov::kLeastCubicSide)
        return because(engine, Status::invalid, "%d x %d pixels can't be scaled to %d x %d", width, height,
                       destination.width, destination.height);
    return Status::ok;
}

// The engine draws the whole source size, since depth and focus refer to the whole picture; the
// crop is only a view into the result.
Status renderScaled(Handle& h, const Request& request, const Image& destination) {
    const Image& source = request.source;
    __tag_rect part{};
    TOV_TRY(choosePart(h, source, destination, part));
    Image picture{};
    picture.format = source.format;
    picture.width = source.width;
    picture.height = source.height;
    if (!PxfrOffscreenUtils::AllocPxfrOffScreen(&picture, 0)) return Status::noMemory;
    Status status = render(h, request, picture);
    if (status == Status::ok) {
        Image view = picture;
        view.width = part.right - part.left;
        view.height = part.bottom - part.top;
        view.planes[0] += static_cast<ptrdiff_t>(part.top) * view.pitches[0] + part.left;
        // The chroma plane has half the rows, but its interleaved pairs take as many bytes per row
        // as luma. For a part at (100, 50) the offset is 25 rows and 100 bytes. An odd left would
        // swap the two chroma channels, which is why fitCrop makes it even.
        view.planes[1] += static_cast<ptrdiff_t>(part.top / 2) * view.pitches[1] + part.left;
        status = tov::resizePicture(h.engine->bandPool, view, destination);
    }
    // Freed through `picture`, as the view's pointers have moved into the block. This runs after a
    // failed render as well.
    PlatMemFree(nullptr, picture.planes[0]);
    return status;
}

Status renderAnySize(Handle& h, const Request& request, const Image& destination) {
    const Image& source = request.source;
    if (!tov::isWhole(source) || !tov::isWhole(destination))
        return because(*h.engine, Status::invalid, "the source or the destination lacks pixels");
    const bool sameSize = source.width == destination.width && source.height == destination.height;
    // Only the direct way can take formats other than NV12 and NV21; choosePart refuses them for
    // the other.
    return (sameSize && isEmpty(h.crop) ? render : renderScaled)(h, request, destination);
}

void dumpInput(const Handle& h, const Request& request, const char* folder) {
    tov::IQUtils_Image::DumpRefocusInputData(&request.source, &request.metadata, request.depth.data(),
                                             request.depth.size(), request.params, {folder, h.dumpTimestamp});
    tov::IQUtils_Base::DumpCropSizes(folder, h.created, h.camera);
}

void dumpResult(const Handle& h, const Request& request, const Image& destination, const char* folder) {
    Image depth{};
    if (const auto blob = tov::DisparityBlob::parse(request.depth.data(), request.depth.size()))
        tov::describeDepth(*blob, depth);
    // If the depth didn't parse, its plane is still null and the result is dumped without it.
    tov::IQUtils_Image::DumpResultData(depth.planes[0] ? &depth : nullptr, &destination, request.params,
                                       {folder, h.dumpTimestamp});
}

Status openDepth(Handle& h, const uint8_t* data, int32_t size, StoredDepth& depth) {
    if (h.tuning.effectMode > 100) return because(*h.engine, Status::failed, "an effect mode above 100");
    const Status status = size < 0 ? Status::failed : depth.open(data, size);
    // Out of memory keeps the crop, so that the host can repeat the call unchanged.
    if (status == Status::ok || status == Status::noMemory) return status;
    h.crop = {};  // another try with this depth can't help, so the next picture is another one
    return because(*h.engine, status, "the stored depth of %d bytes is damaged", size);
}

/// The crop serves one picture. Dumps go to `folder`; none without one.
Status DoRefocus(Handle& h, const Request& request, const Image& destination, int32_t dumps,
                 const char* folder) {
    // Only 1 dumps the input; other values than 0 dump just the result.
    if (dumps == 1 && folder) dumpInput(h, request, folder);
    const Status status = renderAnySize(h, request, destination);
    h.crop = {};
    if (dumps != 0 && folder) dumpResult(h, request, destination, folder);
    return status;
}

}  // namespace

void tov::SetRefocusParams(TovZvkContext* engine, const Params& p) {
    // The host's value is in thousandths and never goes below 1: 2500 gives 2.5, 500 gives 1.
    TOVZVK_SetBokehCurveParam(engine, std::max(static_cast<float>(p.fBokehCurveParam) / 1000, 1.0f));
    TOVZVK_SetForegroundBlurScale(engine, p.nForegroundBlurScale);
    TOVZVK_SetMaxForegroundBlurScale(engine, p.maxForegroundBlurScale);
    TOVZVK_SetRemoveLargeShineAreaParam(engine, static_cast<uint32_t>(p.largeShineLevel), p.largeShineArea,
                                        p.largeShineScale, p.largeShineRectangle, p.largeShineShape,
                                        p.largeShineCount);
    setNoise(engine, p);
    TOVZVK_SetShineParma(engine, p.nShineThres, p.nShineLevel);
    // Noise would pass for lights, and blurring twice smooths it better.
    const bool noisy = p.iso > 50;
    // Both are set for every picture, so one with an iso of 50 or less undoes what a noisier one
    // left in the engine.
    TOVZVK_SetRemoveLargeShineArea(engine, noisy);
    TOVZVK_SetRefocusMethod(engine, noisy ? 2 : 1);
}

int32_t TOV_ZVKP_Process(Handle* handle, const uint8_t* depth, int32_t depthSize, const Image* source,
                         const _tag_TOV_ZVKP_REFOCUS_PARAM* request, const Image* destination) {
    if (!handle || !request) return tov::refuseNull(kRequest);
    // Works on a copy of the handle's settings, so this picture's blur intensity doesn't stay for
    // the next. The null check has to come first, as both arguments are dereferenced here.
    tov::HostRequest host(*handle, *request);
    return TOV_ZVKP_Process_Inter(handle, source, depth, depthSize, &host.params, &host.metadata, destination,
                                  0, nullptr);
}

int32_t TOV_ZVKP_Process_Inter(Handle* handle, const Image* source, const uint8_t* data, int32_t size,
                               const Params* params, Metadata* metadata, const Image* destination,
                               int32_t dumps, const char* folder) {
    if (!handle || !source || !data || !params || !metadata || !destination) return tov::refuseNull(kRequest);
    if (size == 0) return tov::refuse(TOV_INVALID, "the stored depth is empty", kRequest);
    Handle& h = *handle;
    StoredDepth depth;
    Status status = openDepth(h, data, size, depth);
    if (status == Status::ok) {
        // The request holds references, apart from the focus: the depth and the host's arguments
        // must outlive DoRefocus.
        const Request request{*source, depth, *params, *metadata, focusOf(*metadata, *source)};
        tov::SetRefocusParams(h.engine, *params);
        status = DoRefocus(h, request, *destination, dumps, folder);
    }
    logOutcome(*h.engine, kRequest, status);
    return code(status);
}

// Bounds aren't checked here, because the picture isn't known yet; choosePart does it. An empty
// rectangle takes back an earlier crop.
int32_t TOV_ZVKP_SetCropRect(Handle* handle, const __tag_rect* rect) {
    if (!handle || !rect) return tov::refuseNull();
    handle->crop = *rect;
    return TOV_OK;
}
