// Decides from which frame each place of the picture comes, so that nothing that moved shows twice.
#include "hdr/ghosts/judge.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

/// Where frames are black or white, they decide nothing.
void findLost(const KmeExpContext& c, const GhostPixels& pixels, int darkLimit) {
    constexpr int kBright = 192;
    const int limit = std::min(std::max(c.ghosts.deghostLumaLevel, 64), darkLimit);
    combine(
        pixels.darkBlack, [=](int, int luma) { return luma < limit ? 255 : 0; }, c.reduced(kDarkest));
    combine(
        pixels.brightSat, [=](int, int luma) { return luma > kBright ? 255 : 0; }, c.reduced(kBrightest));
}

Status findGhosts(KmeExpContext& c) {
    for (Buf<uint8_t>& map : c.cells.ghostGrids) {
        map = Buf<uint8_t>::zeroed(c.blocks.gridCells(), c.memory);
        if (!map) return Status::noMemory;
    }
    GhostCells cells;
    GhostPixels pixels;
    int darkLimit = 0;
    TOV_TRY(cells.create(c));
    TOV_TRY(pixels.create(c));
    TOV_TRY(ClassifyGhostBlocks(c, cells, pixels, darkLimit));
    findLost(c, pixels, darkLimit);
    return GetHardMask(c, cells, pixels);
}

}  // namespace
}  // namespace tov

int32_t KME_Deghost_HardMask(PlatMemHandle, KmeExpContext* context) {
    if (!context || !context->blocks.blockGrids || !context->work.reducedFrame) return TOV_NO_MEMORY;
    return tov::code(tov::findGhosts(*context));
}
