// What the merge knows of the blocks of registered frames: how their light and colours differ, and room for
// how much each frame counts.
#include "hdr/motion/adjust_images.h"

#include <algorithm>
#include <cstdlib>

#include "hdr/motion/cell_planes.h"
#include "hdr/motion/frame_light.h"
#include "hdr/motion/global_shift.h"
#include "tovalin/toolkit/hdr_motion.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

// Takes the shifts from alignmentSummary, which has to be set before. The weight grids are built
// in a local array and handed over once all three exist, so a failed allocation leaves the old
// ones in place.
Status compareBlocks(KmeExpContext& c) {
    setGridSize(c.frames.inputFrames[0].width, c.frames.inputFrames[0].height, c.shifts);
    matchFrames(c, c.frames, c.exposures, c.matching, c.align);
    // The summary holds dx of the darkest and of the brightest frame, then dy of both; hence s[0]
    // with s[2], and s[1] with s[3].
    const auto& s = c.alignment.alignmentSummary;
    TOV_TRY(prepareCorrections(c.exposures, {s[0], s[2]}, {s[1], s[3]}, c.blocks, c.corrections));
    std::array<Buf<int16_t>, 3> weights;
    for (Buf<int16_t>& grid : weights)
        if (!(grid = Buf<int16_t>::zeroed(c.blocks.gridCells()))) return Status::noMemory;
    c.cells.weightGrids = std::move(weights);
    return Status::ok;
}

}  // namespace

Status adjustImages(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* frames) {
    constexpr int kFarthest = 64;
    KME_CalEvIndexByExposure(&c, c.exposures.frameEvs.data(), c.frames.frameCount);
    // Colours are measured before compareBlocks, which moves these grids and turns the darkest
    // frame's into differences.
    KME_CalUVAverage(&c, frames, c.exposures.evMiddleIndex, c.blocks.blockGrid(kReferenceU),
                     c.blocks.blockGrid(kReferenceV));
    KME_CalUVAverage(&c, frames, c.exposures.evLargestIndex, c.blocks.blockGrid(kDarkestU),
                     c.blocks.blockGrid(kDarkestV));
    const HdrShift dark = c.alignment.alignOffsets[kDarkest], bright = c.alignment.alignOffsets[kBrightest];
    c.alignment.alignmentSummary = {dark.dx, bright.dx, dark.dy, bright.dy};
    // A shift of 64 still passes, and one of -65 sets the fallback code. The work goes on all the
    // same and the status stays ok, so callers have to look at the code too.
    for (int32_t moved : c.alignment.alignmentSummary)
        if (std::abs(moved) > kFarthest) c.outcome.fallbackCode = kCantMerge;
    TOV_TRY(compareBlocks(c));
    // Until the cells are weighed, the reference alone counts.
    std::fill(c.cells.weightGrids[kReference].begin(), c.cells.weightGrids[kReference].end(), int16_t{255});
    return Status::ok;
}

}  // namespace tov

using namespace tov;

// Neither measures colours nor sets the summary, so both have to be fresh from the caller.
int32_t KME_AdjustImages(PlatMemHandle, KmeExpContext* context) {
    if (!context || !context->blocks.blockGrids) return TOV_NO_MEMORY;
    const WorkMemory callers(context->memory);
    return code(compareBlocks(*context));
}

int32_t KME_AdjustImagesBasedAlignment(PlatMemHandle, KmeExpContext* context,
                                       const __tag_PXFR_OFFSCREEN* frames) {
    if (!context || !frames || !context->blocks.blockGrids) return TOV_NO_MEMORY;
    const WorkMemory callers(context->memory);
    return code(adjustImages(*context, frames));
}
