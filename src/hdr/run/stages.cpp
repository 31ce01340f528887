// What the parts of a run agree on before rows are merged, and the way around them: the engine for two
// frames.
#include "hdr/run/stages.h"

#include <algorithm>

#include "hdr/hdr_engine.h"
#include "hdr/shot/context.h"
#include "hdr/shot/refuse_shot.h"
#include "hdr/shot/steps.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

// Meant for sizes from 0 up: 1500 in units of 128 gives 1408. A negative value would go towards 0.
int downTo(int v, int unit) { return v / unit * unit; }
int even(int v) { return v & ~1; }

/// Takes away what the frame of a role doesn't show. Offsets are those of the reference's pixels to the
/// frame's.
void narrow(const ShotFrames& frames, const ShotShifts& shifts, size_t role, const HdrShift& moved,
            __tag_rect& r) {
    const int width = frames.frameWidth, height = frames.frameHeight;
    // With a width of 4000, a shift of 12 moves the left side to 12, and one of -12 moves the
    // right side to 3988. The opposite side isn't touched, and a side already further in stays.
    const auto columns = [&](int dx) {
        r.left = std::max(r.left, dx);
        r.right = std::min(r.right, width + std::min(dx, 0));
    };
    const auto rows = [&](int dy) {
        r.top = std::max(r.top, dy);
        r.bottom = std::min(r.bottom, height + std::min(dy, 0));
    };
    columns(moved.dx);
    rows(moved.dy);
    const Buf<int32_t>&dx = shifts.localDxGrids[role], &dy = shifts.localDyGrids[role];
    // Without both local grids the shift of the whole frame is all that counts.
    if (!dx || !dy) return;
    const int64_t cols = shifts.localGridCols, last = shifts.localGridRows - 1;
    // Local shifts come on top of the whole frame's: 12 and 5 move the left side to 17. The outer
    // columns bound left and right, the outer rows below bound top and bottom, so the inside of
    // the grid isn't read.
    for (int64_t row = 0; row <= last; ++row) {
        r.left = std::max(r.left, moved.dx + dx[row * cols]);
        r.right = std::min(r.right, width + std::min(moved.dx + dx[row * cols + cols - 1], 0));
    }
    for (int64_t col = 0; col < cols; ++col) {
        r.top = std::max(r.top, moved.dy + dy[col]);
        r.bottom = std::min(r.bottom, height + std::min(moved.dy + dy[last * cols + col], 0));
    }
}

void keepCropBox(const ShotFrames& frames, const __tag_rect& r, __tag_rect& box) {
    if (!frames.bayerInput) {
        // An odd side that every frame shows is no reason to enlarge the picture.
        box = {r.left, r.top, r.right < frames.frameWidth ? even(r.right) : r.right,
               r.bottom < frames.frameHeight ? even(r.bottom) : r.bottom};
        return;
    }
    // Mosaics are cut at whole blocks, and never get wider again.
    const __tag_rect before = box.right ? box : __tag_rect{0, 0, frames.frameWidth, frames.frameHeight};
    // Left and top go up to a multiple of 16, right and bottom down: 5 becomes 16 and 4003 becomes
    // 4000. Taking the tighter side of `before` lets repeated calls shrink the box but not widen
    // it; a right side of 0 stands for a box that isn't set yet.
    box = {std::max(before.left, (r.left + 15) & ~15), std::max(before.top, (r.top + 15) & ~15),
           std::min(before.right, r.right & ~15), std::min(before.bottom, r.bottom & ~15)};
}

}  // namespace

// Works out which part of the picture the frames have in common. It needs the local grids in
// `c.shifts` and, for mosaics, the cropBox of an earlier call.
void setExtent(KmeExpContext& c, const std::array<HdrShift, 3>& moved, int count, int width, int height) {
    c.frames.frameWidth = width;
    c.frames.frameHeight = height;
    c.extent.mergeRect = c.extent.validRect = {0, 0, downTo(width, 8), even(height)};
    c.extent.toneSplitRow = downTo(height / 2, 128);
    // With a reason to fall back there is nothing to align, so the whole frame is kept and the
    // shifts aren't read.
    if (c.outcome.fallbackCode) {
        c.extent.cropBox = {0, 0, width, height};
        return;
    }
    __tag_rect r = {0, 0, width, height};
    // The clamp keeps k inside `moved` for any count; 0 or less leaves the frame uncut.
    for (size_t k = 0; k < static_cast<size_t>(std::clamp(count, 0, kHdrRoles)); ++k)
        narrow(c.frames, c.shifts, k, moved[k], r);
    // Up to the next even place, so as not to bring back a column that was cut: 5 becomes 6, and 6
    // stays.
    r.left = even(r.left + 1);
    r.top = even(r.top + 1);
    // The last two values are a width and a height, while cropBox holds edges. From 6 to 3988 is
    // 3982, cut to 3976; frames with nothing in common give 0.
    c.extent.validRect = {r.left, r.top, downTo(std::max(even(r.right) - r.left, 0), 8),
                          std::max(even(r.bottom) - r.top, 0)};
    keepCropBox(c.frames, r, c.extent.cropBox);
}

Status prepareMerge(KmeExpContext& c, const __tag_PXFR_OFFSCREEN& frame, int count,
                    const __tag_PXFR_OFFSCREEN* out, int toneOption) {
    // The offsets go by role, not by frame, so with two frames all roles are looked at and not
    // just the first two.
    setExtent(c, c.alignment.alignOffsets, count == 2 ? kHdrRoles : count, frame.width, frame.height);
    c.merged.bands[0].rings = {};
    TOV_TRY(prepareBands(c, out, toneOption));
    for (HdrBandBuffers& band : c.merged.bands) {
        // Three lines and 192 entries more: a pitch of 4000 takes 12192. Each call replaces the
        // buffers of the one before.
        band.toneLine = Buf<uint16_t>::alloc(int64_t{3} * c.merged.mergedLumaPitch + 192);
        band.toneWork = Buf<uint16_t>::alloc(int64_t{c.merged.mergedLumaPitch} + 64);
        if (!band.toneLine || !band.toneWork) return Status::noMemory;
    }
    return Status::ok;
}

}  // namespace tov

using namespace tov;

int32_t KME_GetCropImageAlignSize(KmeExpContext* context, const __tag_point* align, int32_t frameCount,
                                  int32_t width, int32_t height, void*) {
    // Nothing to fill in, yet no error.
    if (!context) return TOV_OK;
    std::array<HdrShift, 3> moved{};
    // Without `align` the shifts stay 0, and entries beyond kHdrRoles are ignored. Local grids in
    // the context still narrow the result.
    for (size_t k = 0; align && k < static_cast<size_t>(std::clamp(frameCount, 0, kHdrRoles)); ++k)
        moved[k] = {align[k].x, align[k].y};
    setExtent(*context, moved, frameCount, width, height);
    return TOV_OK;
}

int32_t PrepareForTonemapping(PlatMemHandle memory, KmeExpContext* context,
                              const __tag_PXFR_OFFSCREEN* frames, int32_t frameCount,
                              const __tag_PXFR_OFFSCREEN* toneFrames, int32_t toneOption) {
    if (!context || !frames || !toneFrames) return TOV_INVALID;
    // A context without its input frames is reported as lacking memory, not as a wrong argument.
    if (!context->frames.inputFrames) return TOV_NO_MEMORY;
    const WorkMemory callers(memory);
    return code(prepareMerge(*context, frames[0], frameCount, toneFrames, toneOption));
}

int32_t KME_RunAlignHighDynamicRangeImage(PlatMemHandle memory, KmeExpContext* context,
                                          const __tag_PXFR_OFFSCREEN* inFrames, int32_t inCount,
                                          __tag_PXFR_OFFSCREEN* outFrames, int32_t outIndex,
                                          const __tag_KHDR_Param* param, int64_t, KmeProgressCallback, void*,
                                          const _tag_TOV_HDR_FACEINFO* faceList, int32_t faceCount) {
    if (!context || !outFrames || !param || outIndex < 0)
        return code(refuseShot(Status::invalid, "a context, outputs and settings are needed"));
    // The list itself isn't copied, so it has to stay valid for as long as the context refers to
    // it.
    context->faceList = faceList;
    context->faceCount = faceCount;
    // The caller's settings are const, so a copy takes the ghost threshold and mode from the
    // context; those that came in `param` have no effect.
    __tag_KHDR_Param own = *param;
    own.lGhostThreshold = context->ghostLevel;
    own.lMode = context->modeValue;
    __tag_PXFR_OFFSCREEN& out = outFrames[outIndex];
    const int32_t status =
        KHDR_Run(memory, context->engineHandle, inFrames, inCount, &out, &own, nullptr, nullptr);
    // The result of refuseShot is dropped, so the caller still gets the engine's status.
    if (status != TOV_OK)
        (void)refuseShot(static_cast<Status>(status), hdrReason(status, inFrames, inCount, out));
    // A camera has to show something.
    if (status != TOV_OK && inFrames && inCount > 0 && outFrames[0].format == TOV_NV21) {
        const __tag_PXFR_OFFSCREEN& from = inFrames != outFrames ? inFrames[0] : outFrames[0];
        // The output can be the very frame to be shown, and then there is nothing to copy. Even
        // when a picture is copied, the failure is what gets returned.
        if (&from != &out) (void)KME_CopyImage_AOD(&out, &from);
    }
    return status;
}
