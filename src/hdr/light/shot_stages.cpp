// The first stages of a run that lets the host set the tone: what the frames measure at their full size, how
// they have moved, and which frame each cell comes from.
#include "hdr/light/shot_stages.h"

#include <algorithm>

#include "hdr/light/local_weights.h"
#include "hdr/motion/match_levels.h"
#include "hdr/motion/registration.h"
#include "hdr/shot/statistics.h"
#include "tovalin/toolkit/hdr_motion.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

// Whether the shot in the context is already this one. The count is compared before `std::equal`
// runs, because that reads `count` entries from the stored frames. What counts is format, size,
// plane addresses and pitches; no pixel is read.
bool isOpen(const ShotFrames& shot, const __tag_PXFR_OFFSCREEN* frames, int count) {
    const auto given = pitchedFrames(frames, count);
    return shot.inputFrames && shot.frameCount == count &&
           std::equal(given.begin(), given.begin() + count, shot.inputFrames,
                      [](const __tag_PXFR_OFFSCREEN& f, const __tag_PXFR_OFFSCREEN& open) {
                          return f.format == open.format && f.width == open.width &&
                                 f.height == open.height && std::ranges::equal(f.planes, open.planes) &&
                                 std::ranges::equal(f.pitches, open.pitches);
                      });
}

/// Levels of colours, where no frame has lost them.
void countColours(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* frames) {
    // Turned round for the callee: it takes one list per plane with an entry for each frame, while
    // a frame holds one list of its planes.
    const uint8_t* planes[3][3];
    uint32_t* histograms[2][3];
    for (size_t k = 0; k < 3; ++k) {
        for (size_t p = 0; p < 3; ++p) planes[p][k] = frames[k].planes[p];
        histograms[0][k] = c.exposures.frameHistograms[1][k].data();
        histograms[1][k] = c.exposures.frameHistograms[2][k].data();
    }
    // Size, pitches and format of the first frame stand for all three. Three entries are read
    // without a check, so only a shot of three may come here.
    const __tag_PXFR_OFFSCREEN& f = frames[0];
    KME_CalUVHist(c.memory, &c, histograms[0], histograms[1], planes[0], planes[1], planes[2], f.width,
                  f.height, f.pitches[0], f.pitches[1], f.pitches[2], f.format);
}

/// Layouts that can't be searched stay where they are.
Status alignShot(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* frames) {
    LumaFrames f;
    const Status s = lumaFrames(c.exposures, frames, kHdrRoles, f);
    // An unsupported layout counts as success, and the offsets keep the zeros that `measureShot`
    // put there. Other failures go up to the caller.
    if (s != Status::ok) return s == Status::unsupported ? Status::ok : s;
    return alignWhole(c, f, {c.outcome.progress}, c.alignment.alignOffsets);
}

}  // namespace

Status measureShot(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* frames, int count,
                   const HostProgress& progress) {
    // Opening is skipped when the block grids exist and the same frames are open, so that a
    // repeated call only measures again.
    if (!c.blocks.blockGrids || !isOpen(c.frames, frames, count)) TOV_TRY(openShot(c, frames, count));
    c.merged = {};  // cells are weighed anew, which no band may read before they are settled
    // From here on the context's own frames are read, not the array of the caller, so this has to
    // come after `openShot`.
    frames = c.frames.inputFrames;
    // The width becomes a double before it is multiplied, so a large picture can't overflow an
    // int.
    const double samples =
        static_cast<double>(frames[0].width) * frames[0].height / (kSampleStep * kSampleStep);
    // Room for three, the most that the entry point lets through. With two frames the last one
    // stays 0.
    std::array<double, 3> evs{};
    for (int k = 0; k < count; ++k) {
        // The host is asked before each frame, and the count grows only once a frame is measured,
        // so a stop leaves it at the frames that were finished.
        if (!progress.report()) return Status::overTime;
        const auto at = static_cast<size_t>(k);
        KME_CalEVAndYAverage(&c, frames, k, c.lumWeightTable);
        evs[at] = comparableExposure(c.exposures.frameHistograms[0][at].data(), c.lumWeightTable, samples);
        // Fixed point with ten fractional bits, rounded by the added half: 0.3 gives 307.2, then
        // 307.7, and is kept as 307.
        c.exposures.frameEvQ10[at] = static_cast<int32_t>(evs[at] * 1024 + 0.5);
        ++progress.done;
    }
    // Needs the exposures of all frames, so it can't move into the loop. The indices read below
    // depend on this order.
    KME_CalSelectImageByExposure(&c, evs.data(), count);
    if (count == 3) countColours(c, frames);
    KME_CalUVAverage(&c, frames, c.exposures.evMiddleIndex, c.blocks.blockGrid(kReferenceU),
                     c.blocks.blockGrid(kReferenceV));
    // The frame at `evLargestIndex` fills the grids of the darkest role.
    KME_CalUVAverage(&c, frames, c.exposures.evLargestIndex, c.blocks.blockGrid(kDarkestU),
                     c.blocks.blockGrid(kDarkestV));
    // A role may fall on the middle frame itself, as it must for some role when there are only two
    // frames. That frame is the reference and needs no matching to itself.
    for (HdrRole role : {kDarkest, kBrightest})
        if (c.frameOf(role) != c.exposures.evMiddleIndex)
            c.align.toReference[role] = matchLevels(c.exposures, role);
    // Cleared before the search, since a layout that can't be searched leaves them as they are and
    // those of an earlier shot would stay.
    c.alignment.alignOffsets = {};
    return alignShot(c, frames);
}

}  // namespace tov

using namespace tov;

int32_t KME_AlignHighDynamicRangeImage_Stage1(PlatMemHandle, KmeExpContext* context,
                                              const __tag_PXFR_OFFSCREEN* frames, int64_t, int32_t frameCount,
                                              int64_t, int64_t, int64_t, KmeProgressCallback progress,
                                              void* userData) {
    // Two or three frames, which is what the fixed arrays further down have room for.
    if (!context || !frames || frameCount < 2 || frameCount > 3) return TOV_INVALID;
    const WorkMemory callers(context->memory);
    return code(measureShot(*context, frames, frameCount, {context->outcome.progress, progress, userData}));
}

// Weighs the upper half with the offsets that the first stage left. The count has to be that of
// the open shot, so the first stage comes before this one. The callback isn't used.
int32_t KME_AlignHighDynamicRangeImage_Stage2_1(PlatMemHandle, KmeExpContext* context,
                                                const __tag_PXFR_OFFSCREEN* frames, int64_t,
                                                int32_t frameCount, int64_t, int64_t, int64_t,
                                                KmeProgressCallback, void*) {
    if (!context || frameCount != context->frames.frameCount) return TOV_INVALID;
    return code(weighHalf(*context, frames, kHdrRoles, context->alignment.alignOffsets, BlockHalf::upper));
}
// The same for the lower half; only the last argument differs.
int32_t KME_AlignHighDynamicRangeImage_Stage2_2(PlatMemHandle, KmeExpContext* context,
                                                const __tag_PXFR_OFFSCREEN* frames, int64_t,
                                                int32_t frameCount, int64_t, int64_t, int64_t,
                                                KmeProgressCallback, void*) {
    if (!context || frameCount != context->frames.frameCount) return TOV_INVALID;
    return code(weighHalf(*context, frames, kHdrRoles, context->alignment.alignOffsets, BlockHalf::lower));
}
