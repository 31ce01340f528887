// What the merge knows of the blocks of registered frames: how their light and colours differ, and room for
// how much each frame counts.
#include <algorithm>
#include <cstdlib>

#include "hdr/motion/cell_planes.h"
#include "hdr/motion/frame_light.h"
#include "hdr/motion/global_shift.h"
#include "tovalin/toolkit/hdr_motion.h"
#include "tovalin/toolkit/hdr_steps.h"

using namespace tov;

int32_t KME_AdjustImages(PlatMemHandle, KmeExpContext* context) {
    if (!context || !context->frames.inputFrames) return TOV_NO_MEMORY;
    KmeExpContext& c = *context;
    const WorkMemory callers(c.memory);
    setGridSize(c.frames.inputFrames[0].width, c.frames.inputFrames[0].height, c.shifts);
    matchFrames(c, c.frames, c.exposures, c.matching, c.align);
    const auto& s = c.alignment.alignmentSummary;
    const Status moved = prepareCorrections(c.exposures, {s[0], s[2]}, {s[1], s[3]}, c.blocks, c.corrections);
    if (moved != Status::ok) return code(moved);
    std::array<Buf<int16_t>, 3> weights;
    for (Buf<int16_t>& grid : weights)
        if (!(grid = Buf<int16_t>::zeroed(c.blocks.gridCells()))) return TOV_NO_MEMORY;
    c.cells.weightGrids = std::move(weights);
    return TOV_OK;
}

int32_t KME_AdjustImagesBasedAlignment(PlatMemHandle memory, KmeExpContext* context,
                                       const __tag_PXFR_OFFSCREEN* frames) {
    constexpr int kFarthest = 64;
    if (!context || !frames || !context->blocks.blockGrids) return TOV_NO_MEMORY;
    KmeExpContext& c = *context;
    KME_CalEvIndexByExposure(context, c.exposures.frameEvs.data(), c.frames.frameCount);
    KME_CalUVAverage(context, frames, c.exposures.evMiddleIndex, c.blocks.blockGrid(kReferenceU),
                     c.blocks.blockGrid(kReferenceV));
    KME_CalUVAverage(context, frames, c.exposures.evLargestIndex, c.blocks.blockGrid(kDarkestU),
                     c.blocks.blockGrid(kDarkestV));
    const HdrShift dark = c.alignment.alignOffsets[kDarkest], bright = c.alignment.alignOffsets[kBrightest];
    c.alignment.alignmentSummary = {dark.dx, bright.dx, dark.dy, bright.dy};
    for (int32_t moved : c.alignment.alignmentSummary)
        if (std::abs(moved) > kFarthest) c.outcome.fallbackCode = kCantMerge;
    const int32_t status = KME_AdjustImages(memory, context);
    // Until the cells are weighed, the reference alone counts.
    if (status == TOV_OK)
        std::fill(c.cells.weightGrids[kReference].begin(), c.cells.weightGrids[kReference].end(),
                  int16_t{255});
    return status;
}
