// The last stages of KME_AlignHighDynamicRangeImage for hosts that take them one by one: from measured shifts
// to merged rows.
#include "hdr/light/common_light.h"
#include "hdr/light/formats.h"
#include "hdr/light/local_weights.h"
#include "hdr/light/shot_stages.h"
#include "hdr/merge/layouts.h"
#include "hdr/run/stages.h"
#include "hdr/shot/refuse_shot.h"
#include "hdr/shot/steps.h"
#include "tovalin/toolkit/hdr_merge.h"

namespace tov {
namespace {

// At least one frame is needed, as callers go on to read frames[0].
bool isShot(const KmeExpContext* context, const Image* frames, int32_t count) {
    return context && frames && count >= 1 && count <= 3;
}

/// Whether a frame begins where light does.
bool isFrame(const Image& frame, const void* light) { return frame.planes[0] == light; }

/// Whether every other row of light, two bytes a sample and without gaps, fits into a frame's planes.
bool holdsHalfTheLight(const Image& frame) {
    // Half the rows at two bytes a sample need about what all rows take at one. Width 100, height
    // 10 and pitch 100 need 2 * 5 * 100 = 1000 bytes and have 1000. Height 11 needs 1200 but has
    // 1100, unless a pitch of 110 gives 10 * 110 + 100 = 1200.
    Plane<uint8_t> planes[4];
    return planesOf(frame, planes) == Status::ok &&
           std::all_of(std::begin(planes), std::end(planes), [](const Plane<uint8_t>& p) {
               const int64_t rows = (p.height + 1) / 2, room = (p.height - 1) * p.pitch + p.width;
               return 2 * rows * p.width <= room;
           });
}

// One plane with padding is enough.
bool hasGaps(const Image& frame) {
    Plane<uint8_t> planes[4];
    return planesOf(frame, planes) == Status::ok &&
           std::any_of(std::begin(planes), std::end(planes),
                       [](const Plane<uint8_t>& p) { return p.pitch > p.width; });
}

/// Merges and tones what is no mosaic. The picture's planes lie as the reference's do.
Status mergeToneOf(const KmeBandRange& band, KmeExpContext& c, const Image* frames,
                   const HostCallback& host) {
    const Layout* const layout = layoutOf(frames[0].format);
    return withLayout(layout, [&]<class L>(L) {
        MergeInput<L> in;
        TOV_TRY(inputOf(c.exposures, frames, *layout, c.extent.mergeRect, in));
        // Format, size and pitches come from frames[0]; the plane pointers are then swapped for
        // those in the context.
        Image picture = frames[0];
        std::copy(c.merged.refOutputPlanes.begin(), c.merged.refOutputPlanes.end(), picture.planes);
        if (!picture.planes[0]) return Status::noMemory;
        SamplePlanes<uint8_t> to;
        TOV_TRY(outputOf(picture, *layout, to));
        return mergeToneBand(band, c, in, to, host);
    });
}

// Light may begin where a frame does just for split rows, and then only if that frame can hold
// every other row of it. First planes alone are compared.
Status checkRoom(const Image* frames, int count, const Image* rows, int option) {
    for (int i = 0; i < (option == kSplitRows ? 2 : 1); ++i)
        for (int k = 0; k < count; ++k)
            if (isFrame(frames[k], rows[i].planes[0]) &&
                (option != kSplitRows || !holdsHalfTheLight(frames[k])))
                return refuseShot(Status::invalid, "the frames have no room for their light");
    return Status::ok;
}

}  // namespace

// Light lies without gaps, so in a padded frame its rows begin earlier than the frame's own. With
// 100 bytes a row, a pitch of 128 and split rows, the light of row 50 starts at byte 25 * 200 =
// 5000, inside the frame's row 39, while row 50 itself is read from byte 6400. The lower half
// could thus write where the upper one still has to read.
bool lightOvertakes(const KmeExpContext& c, const Image* frames, int count) {
    return std::any_of(frames, frames + count, [&](const Image& frame) {
        return (isFrame(frame, c.merged.mergedEvenRows) || isFrame(frame, c.merged.mergedOddRows)) &&
               hasGaps(frame);
    });
}

// Both halves must have been weighed, as settleWeights builds on their grids and drops the crops.
// This runs once, before any band: mergeRows then finds the extent and the places for the light in
// the context.
Status openMerge(KmeExpContext& c, const Image* frames, const Image* rows, int option,
                 const HostCallback& host) {
    // Refuses before settleWeights changes any grid.
    TOV_TRY(checkRoom(frames, c.frames.frameCount, rows, option));
    const int width = frames[0].width, height = frames[0].height;
    const RoleShifts& moved = c.alignment.alignOffsets;
    TOV_TRY(settleWeights(c, frames, kHdrRoles, moved));
    setExtent(c, moved, kHdrRoles, width, height);
    // Has to follow setExtent, so that the whole picture stands whatever that call has chosen.
    c.extent.mergeRect = {0, 0, width, height};  // the tone is set to the end of each row
    c.matching.darkestColours = shareLight(c, c.exposures);
    return prepareHalves(c, rows, option, width, host.callback, host.userData);
}

Status mergeRows(const KmeBandRange& band, KmeExpContext& c, const Image* frames, const HostCallback& host) {
    const Layout* const layout = layoutOf(frames[0].format);
    return withLayout(layout, [&]<class L>(L) {
        MergeInput<L> in;
        TOV_TRY(inputOf(c.exposures, frames, *layout, c.extent.mergeRect, in));
        return mergeLightBand(band, c, in, host);
    });
}

// Takes the rectangle and the split row by which the bands were cut, so it belongs after the last
// band.
Status joinRows(KmeExpContext& c, uint32_t format) {
    return withLayout(layoutOf(format), [&]<class L>(L) {
        finishBands<L>(c.merged, c.extent.mergeRect, c.extent.toneSplitRow);
        return Status::ok;
    });
}

}  // namespace tov

using namespace tov;

int32_t KME_AlignHighDynamicRangeImage_dual_Stage3(PlatMemHandle, KmeExpContext* context,
                                                   const __tag_PXFR_OFFSCREEN* frames, int64_t,
                                                   int32_t frameCount, const __tag_PXFR_OFFSCREEN* toneFrames,
                                                   int32_t toneOption, KmeProgressCallback progress,
                                                   void* userData) {
    if (!isShot(context, frames, frameCount) || !toneFrames) return TOV_INVALID;
    const WorkMemory callers(context->memory);
    // openMerge checks this many frames for room, and the tone stage later takes its count from
    // here.
    context->frames.frameCount = frameCount;
    return code(openMerge(*context, frames, toneFrames, toneOption, {progress, userData}));
}

int32_t KME_AlignHighDynamicRangeImage_Stage4_Thread(const KmeBandRange* band, KmeExpContext* context,
                                                     const __tag_PXFR_OFFSCREEN* frames, int64_t,
                                                     int32_t frameCount, int64_t, int64_t, int64_t,
                                                     KmeProgressCallback progress, void* userData) {
    if (!band || !isShot(context, frames, frameCount)) return TOV_INVALID;
    // Other formats count as done, not as an error; stage 5 skips them in the same way.
    if (!hasMergeInLight(frames[0].format)) return TOV_OK;
    return code(mergeRows(*band, *context, frames, {progress, userData}));
}

int32_t KME_AlignHighDynamicRangeImage_Stage5(PlatMemHandle, KmeExpContext* context,
                                              const __tag_PXFR_OFFSCREEN* frames, int64_t, int32_t frameCount,
                                              int64_t, int64_t, int64_t, KmeProgressCallback progress,
                                              void* userData) {
    if (!isShot(context, frames, frameCount)) return TOV_INVALID;
    const uint32_t format = frames[0].format;
    const int32_t status = hasMergeInLight(format) ? code(joinRows(*context, format)) : TOV_OK;
    if (!progress) return status;
    // The rows are joined before the host is asked, so stopping doesn't undo them. From 40, the
    // callback gets 44 and the context ends at 45; if the host answers 6, it stays at 44 and
    // TOV_OVER_TIME replaces the status.
    context->outcome.progress += 4;
    if (progress(context->outcome.progress, 0, userData) == 6) return TOV_OVER_TIME;
    ++context->outcome.progress;
    return status;
}

int32_t KME_AlignHighDynamicRangeImageToneStage4Thread(PlatMemHandle memory, const KmeBandRange* band,
                                                       KmeExpContext* context,
                                                       const __tag_PXFR_OFFSCREEN* frames,
                                                       KmeProgressCallback progress, void* userData) {
    // context is tested here as well because its frame count is read before isShot can test it.
    // The limit of three in isShot also keeps the loop below inside planes.
    if (!band || !context || !isShot(context, frames, context->frames.frameCount)) return TOV_INVALID;
    switch (const Image& f = frames[0]; f.format) {
        case TOV_YUYV:
        case TOV_NV12:
        case TOV_NV21:
        case TOV_LPI422H:
        case TOV_I420:
            return code(mergeToneOf(*band, *context, frames, {progress, userData}));
        case TOV_BAYER_RGGB:
        case TOV_BAYER_GRBG:
        case TOV_BAYER_GBRG:
        case TOV_BAYER_BGGR: {
            // The first plane of each frame is passed on; entries beyond the frame count stay
            // null.
            uint8_t* planes[3] = {};
            for (int k = 0; k < context->frames.frameCount; ++k) planes[k] = frames[k].planes[0];
            return KME_CombineRAW10_BayerToneThread(memory, band, context, planes, f.width, f.height,
                                                    f.pitches[0], &context->extent.mergeRect.left, nullptr,
                                                    nullptr, progress, userData, 0);
        }
        default:
            return TOV_UNSUPPORTED;
    }
}
