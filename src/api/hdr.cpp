// The exported face of the HDR engine: a handle, checked faces, dumps.
#include <algorithm>
#include <atomic>
#include <new>

#include "api/hdr_dumps.h"
#include "base/work_block.h"
#include "hdr/hdr_engine.h"
#include "platform/log.h"
#include "tovalin/toolkit/hdr_engine.h"

// Owns the engine and the memory it works in. The engine must be ended before the handle is
// deleted, since the block goes with the handle.
struct TovHdr {
    static constexpr int kMostFaces = 10;

    tov::WorkBlock memory{int64_t{120} << 20};  ///< all that the engine has to work in
    KhdrHandle* engine = nullptr;
    __tag_rect faceRects[kMostFaces] = {};
    int32_t faceOrientations[kMostFaces] = {};
    // Either 0x100 or 0; TOV_HDR_Init turns other numbers into 0.
    int64_t cameraType = 0;
    int64_t dumpTimestamp = 0;
    int32_t dumpIndex = 0;
};

namespace {

using Image = __tag_PXFR_OFFSCREEN;
using Faces = _tag_TOV_HDR_FACEINFO;

constexpr char kRequest[] = "HDR request";
constexpr _tag_TOV_ZVKP_HDR_PARAM kDefaults = {20, -10, 0, 30};

// Shared by all handles: set by the first successful TOV_HDR_Init and not cleared again. Atomic,
// since handles may be made on several threads.
std::atomic<bool> engineSeen{false};

// The host decides four values; the other curve points stay 0 and the ghost threshold 6. The mode
// comes from the handle's camera type.
__tag_KHDR_Param engineParams(const TovHdr& hdr, const _tag_TOV_ZVKP_HDR_PARAM& p) {
    return {.lToneLength = p.toneLength,
            .lBrightness = p.brightness,
            .lToneSaturation = p.toneSaturation,
            .lCurveShadow = 0,
            .lCurveMid = 0,
            .lCurveHighlight = 0,
            .lCurveContrast = p.curveContrast,
            .lGhostThreshold = 6,
            .lMode = hdr.cameraType};
}

/// Copies the faces into the handle, where the engine finds them during the run. A single damaged one means
/// that the list can't be trusted.
Faces ConvertToSDKFaceInfo(TovHdr& hdr, const Faces* given) {
    // Starts with a count of 0, so each early return means "no faces", even if some entries were
    // already copied.
    Faces taken{0, hdr.faceRects, hdr.faceOrientations};
    if (!given || given->count < 1 || !given->rects || !given->orientations) return taken;
    // Of 14 faces the first 10 are taken; the rest aren't looked at, so damage there doesn't
    // matter.
    const int count = std::min(given->count, TovHdr::kMostFaces);
    for (int i = 0; i < count; ++i) {
        const __tag_rect& r = given->rects[i];
        // A rectangle needs a positive width and height: one from left 10 to right 10 counts as
        // damaged.
        if (r.left < 0 || r.top < 0 || r.right <= r.left || r.bottom <= r.top || given->orientations[i] < 0)
            return taken;
        hdr.faceRects[i] = r;
        hdr.faceOrientations[i] = given->orientations[i];
    }
    taken.count = count;
    return taken;
}

int32_t run(TovHdr& hdr, const __tag_KHDR_Param& param, const Faces* given, const Image* frames,
            int32_t count, Image* output) {
    const Faces faces = ConvertToSDKFaceInfo(hdr, given);
    // Called without faces as well, so that those of the run before don't stay in force.
    int32_t status = KHDR_SetFaceInfo(hdr.engine, &faces);
    if (status == TOV_OK)
        status = KHDR_Run(hdr.memory.source(), hdr.engine, frames, count, output, &param, nullptr, nullptr);
    // A status other than TOV_OK gets its reason here, including the one for a partial picture,
    // which TOV_HDR_Process_Inter picks out afterwards.
    return status == TOV_OK ? status
                            : tov::refuse(status, tov::hdrReason(status, frames, count, *output), kRequest);
}

}  // namespace

int32_t TOV_HDR_Init(TovHdr** out, int32_t cameraType) {
    if (!out) return tov::refuseNull();
    *out = new (std::nothrow) TovHdr;
    // A failed allocation has already set the host's pointer to null, so there is nothing to free.
    if (!*out) return tov::refuse(TOV_NO_MEMORY, tov::kNoMemory);
    TovHdr& hdr = **out;
    hdr.cameraType = cameraType == 0x100 ? cameraType : 0;
    // The block is tested first because the engine is built from its memory source.
    const int32_t status = hdr.memory ? KHDR_EXP_Init(hdr.memory.source(), &hdr.engine) : TOV_NO_MEMORY;
    if (status != TOV_OK) {
        // Deletes the handle and clears the host's pointer, so no half-made handle gets out. Its
        // own result is ignored in favour of the status that led here.
        TOV_HDR_Uninit(out);
        return tov::refuse(status, tov::kNoMemory);
    }
    engineSeen = true;
    return TOV_OK;
}

int32_t TOV_HDR_Uninit(TovHdr** out) {
    if (!out || !*out) return tov::refuseNull();
    const TovHdr& hdr = **out;
    // Without an engine the result is TOV_FAILED, but the handle is deleted all the same. The
    // engine has to end before that, while its memory still exists.
    const int32_t status = hdr.engine ? KHDR_EXP_Uninit(hdr.memory.source(), hdr.engine) : TOV_FAILED;
    delete *out;
    *out = nullptr;
    return status;
}

const TovZvkpVersion* TOV_HDR_GetVersion() {
    // Static, so the pointer stays valid after the call and the host must not free it.
    static const TovZvkpVersion version = {{1, 0, 0, 1}, "1.0.0.1", "12/23/2026", "All rights reserved."};
    return &version;
}

const TovZvkpVersion* TOV_HDR_GetVersion_Inter() {
    // Until an engine has been made in this process the answer is the wrapper's version,
    // afterwards the engine's.
    return engineSeen ? KHDR_GetVersion() : TOV_HDR_GetVersion();
}

int32_t TOV_HDR_GetDefaultParam(TovHdr* hdr, _tag_TOV_ZVKP_HDR_PARAM* param) {
    if (!hdr || !param) return tov::refuseNull();
    *param = kDefaults;
    return TOV_OK;
}

// Gives the full engine parameters for this handle, so the mode follows the camera type passed to
// TOV_HDR_Init.
int32_t TOV_HDR_GetDefaultParam_Inter(TovHdr* hdr, __tag_KHDR_Param* param, int64_t* performance,
                                      int64_t* ghostLevel) {
    if (!hdr || !param || !performance || !ghostLevel) return tov::refuseNull();
    *param = engineParams(*hdr, kDefaults);
    *performance = 2;
    *ghostLevel = 6;
    return TOV_OK;
}

int32_t TOV_HDR_Process(TovHdr* hdr, const _tag_TOV_ZVKP_HDR_PARAM* param, const Faces* faces,
                        const Image* frames, int32_t frameCount, Image* output) {
    if (!hdr || !param || !frames || !output) return tov::refuseNull(kRequest);
    return run(*hdr, engineParams(*hdr, *param), faces, frames, frameCount, output);
}

// The caller's parameters reach the engine unchanged, mode included. `performance` and
// `ghostLevel` are only recorded with the dump; the run doesn't get them.
int32_t TOV_HDR_Process_Inter(TovHdr* hdr, const __tag_KHDR_Param* param, const Faces* faces,
                              const Image* frames, int32_t frameCount, Image* output, int64_t performance,
                              int64_t ghostLevel, int32_t dump, const char* folder) {
    if (!hdr || !param || !frames || !output) return tov::refuseNull(kRequest);
    // Only exactly 1 turns dumps on, and only with a folder.
    const bool dumps = dump == 1 && folder;
    const tov::IQUtils_HDR::DumpTarget target{folder, hdr->dumpTimestamp, hdr->dumpIndex};
    // Written before the run, so the frames are there even when it fails.
    if (dumps) tov::IQUtils_HDR::DumpFrames(frames, frameCount, target);
    const int32_t status = run(*hdr, *param, faces, frames, frameCount, output);
    constexpr int32_t kPartial = 24;  // a picture came out, though not all of it could be fused
    if (dumps && (status == TOV_OK || status == kPartial))
        tov::IQUtils_HDR::DumpResult(*output, {*param, hdr->cameraType, performance, ghostLevel}, faces,
                                     target);
    return status;
}

int32_t TOV_HDR_GetCropRect(TovHdr* hdr, __tag_rect* crop) {
    if (!hdr || !crop) return tov::refuseNull();
    *crop = {};
    // The rectangle was emptied before, so the host doesn't read old values if the engine leaves
    // it alone.
    return KHDR_GetCropRect(hdr->engine, crop);
}

int32_t TOV_HDR_SetPortraitImg(TovHdr* hdr, const Image* image) {
    return hdr && image ? KHDR_SetPortraitImg(hdr->engine, image) : tov::refuseNull();
}

int32_t TOV_HDR_SetDepthMap(TovHdr* hdr, const Image* image) {
    return hdr && image ? KHDR_SetDepthMap(hdr->engine, image) : tov::refuseNull();
}

// Names the dumps of the runs that follow. The index doesn't advance by itself: runs with the same
// timestamp, index, size and folder write to the same frame names, so a host sets this anew for
// each run.
int32_t TOV_HDR_SetDumpInfo(TovHdr* hdr, int64_t timestamp, uint32_t firstIndex) {
    if (!hdr) return tov::refuseNull();
    hdr->dumpTimestamp = timestamp;
    hdr->dumpIndex = static_cast<int32_t>(firstIndex);
    return TOV_OK;
}
