// A whole shot: from registered frames to the finished picture.
#include <algorithm>
#include <span>

#include "hdr/ghosts/find_ghosts.h"
#include "hdr/merge/picture.h"
#include "hdr/motion/adjust_images.h"
#include "hdr/motion/progress.h"
#include "hdr/motion/registration.h"
#include "hdr/run/stages.h"
#include "hdr/shot/refuse_shot.h"
#include "hdr/shot/steps.h"
#include "imgproc/image/layout.h"
#include "tovalin/toolkit/hdr_images.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace tov {
namespace {

/// After each stage.
Status goOn(const HostProgress& progress) {
    // Without a callback the count stands still. A report that returns false ends the run as
    // overTime, through the TOV_TRY around each call in decide().
    if (progress.callback) progress.done += 5;
    return progress.report() ? Status::ok : Status::overTime;
}

/// 255 in every face. Returns the mean light of the darkest one, in the darkest frame, or -1 without faces.
int paintFaces(std::span<const __tag_rect> faces, Plane<const uint8_t> luma, Plane<uint8_t> mask) {
    int least = -1;
    for (const __tag_rect& r : faces) {
        // `right` is held at or after `left`, so a face that is reversed or outside the mask
        // becomes empty instead of writing outside the row.
        const int left = std::clamp(r.left, 0, mask.width), right = std::clamp(r.right, left, mask.width);
        int64_t sum = 0, pixels = 0;
        for (int y = std::max(r.top, 0); y < std::min(r.bottom, mask.height); ++y) {
            std::fill(mask.row(y) + left, mask.row(y) + right, uint8_t{255});
            for (int x = left; x < right; ++x) sum += luma.row(y)[x];
            pixels += right - left;
        }
        // Rounded to the nearest: a sum of 1001 over 10 pixels is 100. A face without pixels
        // counts as 0, so the result is then 0 and not -1.
        const int mean = pixels ? static_cast<int>((sum + pixels / 2) / pixels) : 0;
        least = least < 0 ? mean : std::min(least, mean);
    }
    return least;
}

Status markFaces(const _tag_TOV_HDR_FACEINFO* found, Plane<const uint8_t> luma, ShotPeople& people) {
    TOV_TRY(people.faceMask.create(luma.width, luma.height, TOV_GRAY8));
    std::span<const __tag_rect> faces;
    // No list, no rectangles or a count of 0 or less leave the span empty; paintFaces then returns
    // -1, and faceLuma keeps the value it had.
    if (found && found->rects && found->count > 0) faces = {found->rects, static_cast<size_t>(found->count)};
    if (const int light = paintFaces(faces, luma, people.faceMask.plane()); light >= 0)
        people.faceLuma = light;
    return Status::ok;
}

// Makes the decisions at reduced size that the merge needs. The stages work through the context,
// where later ones find what earlier ones left, so their order matters; the first failure or a
// refused report ends them. Each goOn adds 5 to the progress.
Status decide(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* frames, const HostProgress& progress) {
    const bool mosaic = c.frames.bayerInput != 0;
    TOV_TRY(markFaces(c.faceList, c.reduced(kDarkest), c.people));
    TOV_TRY(adjustImages(c, frames));
    TOV_TRY(goOn(progress));
    TOV_TRY(maskOfReference(c, c.byRole(), c.people));
    TOV_TRY(makePremasks(c.pool, c.byRole(), mosaic, c.premasks));
    TOV_TRY(matchReduced(c));
    TOV_TRY(findGhosts(c));
    TOV_TRY(fuseSmall(c, c.toneParams));
    TOV_TRY(goOn(progress));
    TOV_TRY(setTone(c, frames[0].width, frames[0]));
    TOV_TRY(toneReduced(c));
    TOV_TRY(writeChanges(c));
    TOV_TRY(refineGrids(c));
    TOV_TRY(goOn(progress));
    // Sets the extent through setExtent; mergeAndCrop later reads its cropBox. It also allocates
    // the tone lines of the bands.
    TOV_TRY(prepareMerge(c, frames[0], c.frames.frameCount, frames, 0));
    TOV_TRY(goOn(progress));
    if (mosaic) return Status::ok;  // no colours of their own, and grids without borders
    TOV_TRY(fuseColours(c));
    return prepareBlend(c);
}

/// Enlarges what every frame covers to the whole picture. It passes through a frame that isn't needed any
/// more, and stays there alone when `kept` has the reference as it was.
int32_t crop(const __tag_PXFR_OFFSCREEN& merged, __tag_rect part, const __tag_PXFR_OFFSCREEN& other,
             const OwnedImage& kept) {
    // A copy of the description, since the calls below take a pointer that isn't const.
    __tag_PXFR_OFFSCREEN reference = merged;
    const int32_t status = KME_ImageResizeBasedRect(WorkMemory::current(), &reference, &other, &part);
    // The copy's target comes first. `other` has the enlarged picture by now; the reference gets
    // it from there, or its old pixels from `kept`. If the resize fails, nothing is copied back.
    return status != TOV_OK ? status : KME_CopyImage_AOD(&reference, kept ? kept.get() : &other);
}

int32_t mergeAndCrop(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* frames, const HostProgress& progress) {
    // The merge ends up in the reference frame. `other` is the one that crop() overwrites: with
    // three frames that of the smallest exposure value, with two the one that isn't the reference,
    // so 1 - 0 = 1 or 1 - 1 = 0.
    const __tag_PXFR_OFFSCREEN &reference = frames[c.exposures.evMiddleIndex],
                               &other = frames[c.frames.frameCount == 3 ? c.exposures.evSmallestIndex
                                                                        : 1 - c.exposures.evMiddleIndex];
    OwnedImage kept;
    // This has to happen before mergePicture, as the reference's own pixels are gone afterwards.
    if (c.ghosts.found.restoreReference) {
        const Status s = kept.create(reference.width, reference.height, reference.format);
        if (s != Status::ok) return code(s);
        if (const int32_t status = KME_CopyImage_AOD(kept.get(), &reference)) return status;
    }
    const Status merged = mergePicture(c, frames, progress.callback, progress.userData);
    return merged == Status::ok ? crop(reference, c.extent.cropBox, other, kept) : code(merged);
}

int32_t run(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* frames, const HostProgress& progress) {
    // A reason to fall back that is already in the context becomes the result before any stage
    // runs.
    if (const int64_t reason = c.outcome.fallbackCode) return static_cast<int32_t>(reason);
    Status decided = decide(c, frames, progress);
    // The fifth step of progress, after the four in decide().
    if (decided == Status::ok) decided = goOn(progress);
    if (decided != Status::ok) return code(decided);
    int32_t status = TOV_OK;
    // Mosaics go to the engine's Fusion with freshly weighed blocks. They left decide() early,
    // without the fused colours and the prepared blend, so they can't take the other way.
    if (c.frames.bayerInput) {
        weighBlocks(c.pool, c.frames.reducedSize(), c.blocks, c.ghosts, c.cells);
        status = Fusion(c.memory, &c);
    } else {
        status = mergeAndCrop(c, frames, progress);
    }
    // The answer to this last report is ignored, because the picture is finished and there is
    // nothing left to end.
    if (status == TOV_OK && progress.callback) {
        progress.done = 100;
        (void)progress.report();
    }
    return status;
}

/// Whether they are the frames that were registered, as they were.
bool belongs(const ShotFrames& shot, const __tag_PXFR_OFFSCREEN* frames, int count) {
    // Number, format, size and usable planes are compared, not the pixels. A different count ends
    // the test before a frame is read.
    return count == shot.frameCount &&
           std::all_of(frames, frames + count, [&](const __tag_PXFR_OFFSCREEN& f) {
               Plane<uint8_t> planes[4];
               return f.format == shot.frameFormat && f.width == shot.frameWidth &&
                      f.height == shot.frameHeight && planesOf(f, planes) == Status::ok;
           });
}

// Null means that the run can start; otherwise the text says why not. faultOf has to come first,
// since the lines after it read through `context`.
const char* whyNot(const KmeExpContext* context, const __tag_PXFR_OFFSCREEN* frames, int count) {
    if (const char* const why = faultOf(context, frames, count, 2)) return why;
    if (!context->work.fused) return "no frames are registered";
    return belongs(context->frames, frames, count) ? nullptr : "these aren't the frames that were registered";
}

}  // namespace
}  // namespace tov

using namespace tov;

int32_t RunHDR(PlatMemHandle memory, KmeExpContext* context, const __tag_PXFR_OFFSCREEN* frames, int64_t,
               int32_t frameCount, const __tag_PXFR_OFFSCREEN*, int32_t, int64_t, int64_t,
               KmeProgressCallback progressCallback, void* userData) {
    if (const char* const why = whyNot(context, frames, frameCount))
        return code(refuseShot(Status::invalid, why));
    const WorkMemory callers(context->memory);
    // The count starts at 0 for each run and lives in the context, to which `done` refers.
    int32_t& done = context->outcome.progress = 0;
    // run() gets a pointer into this, so it has to last until run() has returned.
    const auto shot = pitchedFrames(frames, frameCount);
    const int32_t status = run(*context, shot.data(), {done, progressCallback, userData});
    // Reached after a failed run as well as a good one, but not by a refused call, which has
    // returned above.
    KME_EXP_FreeBuffer(memory, context);
    return status;
}
