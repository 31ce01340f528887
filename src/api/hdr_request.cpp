// HDR through a refocus handle, with the depth that belongs to the frames.
#include <iterator>

#include "api/depth_container.h"
#include "api/handle.h"
#include "platform/log.h"

namespace {

using Handle = _tag_TOV_ZVKP_Handle;
using Image = __tag_PXFR_OFFSCREEN;

constexpr char kRequest[] = "HDR request";

}  // namespace

// Makes the HDR engine on first use and keeps it in the handle; once it exists, a further call
// succeeds at once. Code below that needs `h.hdr` calls this first.
int32_t tov::InitHDR(Handle& h) { return h.hdr ? TOV_OK : TOV_HDR_Init(&h.hdr, 0); }

void tov::UnInitHDR(Handle& h) {
    if (h.hdr) TOV_HDR_Uninit(&h.hdr);
}

// The defaults come from the HDR engine itself, so asking for them creates the engine when the
// handle has none yet.
int32_t TOV_ZVKP_GetDefaultParam_HDR(Handle* handle, _tag_TOV_ZVKP_HDR_PARAM* param) {
    if (!handle || !param) return tov::refuseNull();
    if (tov::InitHDR(*handle) != TOV_OK) return TOV_INVALID;
    return TOV_HDR_GetDefaultParam(handle->hdr, param);
}

int32_t TOV_ZVKP_HDRProcess(Handle* handle, const _tag_TOV_ZVKP_EHINPUTINFO* frames, const uint8_t* depth,
                            int32_t depthSize, const _tag_TOV_ZVKP_HDR_PARAM* param,
                            const _tag_TOV_ZVK_FACE_PARAM* faces, Image* output, __tag_rect* crop) {
    return TOV_ZVKP_HDRProcess_Inter(handle, frames, depth, depthSize, param, faces, output, crop);
}

int32_t TOV_ZVKP_HDRProcess_Inter(Handle* handle, const _tag_TOV_ZVKP_EHINPUTINFO* given, const uint8_t* data,
                                  int32_t size, const _tag_TOV_ZVKP_HDR_PARAM* param,
                                  const _tag_TOV_ZVK_FACE_PARAM* faces, Image* output, __tag_rect* crop) {
    if (!handle || !given || !data || !param || !output) return tov::refuseNull(kRequest);
    if (size < 1) return tov::refuse(TOV_INVALID, "the stored depth is empty", kRequest);
    Image frames[std::size(_tag_TOV_ZVKP_EHINPUTINFO{}.frames)];
    // The bound is the length of the host record's own array, so the loop below can neither read
    // past that array nor write past the local copy.
    if (given->count < 0 || given->count > std::ssize(frames))
        return tov::refuse(TOV_INVALID, "two frames are needed", kRequest);
    // TOV_HDR_Process takes one contiguous array while the host gives pointers, so the descriptors
    // are copied. A null among the first `count` pointers refuses the request before any HDR work.
    for (int64_t i = 0; i < given->count; ++i) {
        if (!given->frames[i]) return tov::refuseNull(kRequest);
        frames[i] = *given->frames[i];
    }
    if (tov::InitHDR(*handle) != TOV_OK) return TOV_INVALID;

    // Lives until the function returns, so the unpacked bytes that the blob is parsed from are
    // still there while TOV_HDR_Process runs.
    tov::StoredDepth depth;
    if (const auto status = depth.open(data, size); status != tov::Status::ok)
        return tov::refuse(code(status), "the stored depth can't be unpacked", kRequest);
    Image depthImage{};
    if (const auto blob = tov::DisparityBlob::parse(depth.data(), depth.size()))
        tov::describeDepth(*blob, depthImage);
    if (TOV_HDR_SetDepthMap(handle->hdr, &depthImage) != TOV_OK) return TOV_FAILED;

    // Without faces the engine gets an empty-initialised list rather than a null pointer.
    const _tag_TOV_HDR_FACEINFO faceList =
        faces ? _tag_TOV_HDR_FACEINFO{faces->count, faces->rects, faces->orientations}
              : _tag_TOV_HDR_FACEINFO{};
    const int32_t status =
        TOV_HDR_Process(handle->hdr, param, &faceList, frames, static_cast<int32_t>(given->count), output);
    // Asked for only after a successful run; otherwise the caller's rectangle stays as it was.
    if (status == TOV_OK && crop) TOV_HDR_GetCropRect(handle->hdr, crop);
    return status;
}
