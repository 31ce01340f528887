// Decides from which frame each place of the picture comes, so that nothing that moved shows twice.
#include "hdr/ghosts/find_ghosts.h"

#include "hdr/ghosts/judge.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

/// Frames that couldn't be aligned show no more than the reference.
void dropMisaligned(const GhostShot& shot, const ShotAlignment& alignment, GhostCells& cells,
                    ShotGhosts& ghosts) {
    // A reference, so the bits go into the marker itself and those already set there remain.
    int32_t& unusable = ghosts.twoFrameMarker;
    if (alignment.misaligned[shot.frameOf(kDarkest)] == 1) unusable |= kNoDark;
    if (alignment.misaligned[shot.frameOf(kBrightest)] == 1) unusable |= kNoBright;
    // These comparisons are for exactly one unusable frame. If both are, nothing is cleared here
    // and findGhosts() sets kCantMerge.
    if (unusable == kNoDark) clear(cells.darkDetail);
    if (unusable == kNoBright) {
        clear(cells.brightDetail);
        ghosts.found.partialBrightFlag = false;
    }
}

}  // namespace

Status findGhosts(KmeExpContext& c) {
    for (Buf<uint8_t>& map : c.cells.ghostGrids) {
        // The grids must exist before GhostMaps takes its views of them; replacing a buffer later
        // would leave those views behind.
        map = Buf<uint8_t>::zeroed(c.blocks.gridCells());
        if (!map) return Status::noMemory;
    }
    const GhostShot shot(c);
    GhostCells cells;
    GhostPixels pixels;
    MaskSet memory;
    TOV_TRY(cells.create(shot, c.blocks));
    TOV_TRY(pixels.create(shot.size()));
    TOV_TRY(memory.create(1, cells.darkDiff));
    TOV_TRY(ClassifyGhostBlocks(shot, c.alignment, c.ghosts, cells, pixels));
    GhostMaps maps(c.cells, c.blocks, memory[0]);
    TOV_TRY(GetHardMask(shot, cells, maps, c.ghosts));
    dropMisaligned(shot, c.alignment, cells, c.ghosts);
    // Checked before BuildFullResGhostMasks(), which may add kNoDark because of too many ghosts.
    // That bit then sets no fallback code, but settleMaps() does see it.
    if (c.ghosts.twoFrameMarker == (kNoDark | kNoBright)) c.outcome.fallbackCode = kCantMerge;
    TOV_TRY(BuildFullResGhostMasks(shot, pixels, maps, c.ghosts));
    settleMaps(c.ghosts.twoFrameMarker, cells.darkDetail, maps);
    return averageWeights(c.ghosts, shot.size(), c.blocks, c.cells);
}

}  // namespace tov

int32_t KME_Deghost_HardMask(PlatMemHandle, KmeExpContext* context) {
    // A missing context or buffer is reported with the same code as a failed allocation.
    if (!context || !context->blocks.blockGrids || !context->work.fused) return TOV_NO_MEMORY;
    const tov::WorkMemory callers(context->memory);
    return tov::code(tov::findGhosts(*context));
}
