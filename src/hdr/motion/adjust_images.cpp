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
    if (!context || !context->inputFrames) return TOV_NO_MEMORY;
    KmeExpContext& c = *context;
    c.localGridCols = (c.inputFrames[0].width + kBlock - 1) / kBlock + 2;
    c.localGridRows = (c.inputFrames[0].height + kBlock - 1) / kBlock + 2;
    matchFrames(c);
    c.align.gradientMaps = 1;
    const auto& s = c.alignmentSummary;
    if (const Status moved = prepareCorrections(c, {s[0], s[2]}, {s[1], s[3]}); moved != Status::ok)
        return code(moved);
    std::array<Buf<int16_t>, 3> weights;
    for (Buf<int16_t>& grid : weights)
        if (!(grid = Buf<int16_t>::zeroed(c.gridCells(), c.memory))) return TOV_NO_MEMORY;
    c.weightGrids = std::move(weights);
    return TOV_OK;
}

int32_t KME_AdjustImagesBasedAlignment(PlatMemHandle memory, KmeExpContext* context,
                                       const __tag_PXFR_OFFSCREEN* frames) {
    constexpr int kFarthest = 64, kCantMerge = 5;
    if (!context || !frames || !context->blockGrids) return TOV_NO_MEMORY;
    KmeExpContext& c = *context;
    KME_CalEvIndexByExposure(context, c.frameEvs.data(), c.frameCount);
    KME_CalUVAverage(context, frames, c.evMiddleIndex, c.blockGrid(3), c.blockGrid(4));
    KME_CalUVAverage(context, frames, c.evLargestIndex, c.blockGrid(8), c.blockGrid(9));
    const HdrShift dark = c.alignOffsets[kDarkest], bright = c.alignOffsets[kBrightest];
    c.alignmentSummary = {dark.dx, bright.dx, dark.dy, bright.dy};
    for (int32_t moved : c.alignmentSummary)
        if (std::abs(moved) > kFarthest) c.fallbackCode = kCantMerge;
    const int32_t status = KME_AdjustImages(memory, context);
    // Until the cells are weighed, the reference alone counts.
    if (status == TOV_OK)
        std::fill(c.weightGrids[kReference].begin(), c.weightGrids[kReference].end(), int16_t{255});
    return status;
}
