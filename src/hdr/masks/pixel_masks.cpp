/*
 * Turns the block masks for ghosts and highlights into pixel masks, soft weights and flags that
 * tell whether there is anything in them. Both go through refine with the same trace, which is
 * grown in place first, so the caller's trace changes. Ghosts then give up what highlights claim,
 * and this has to come before weights and flags are made from the masks.
 */
#include <algorithm>

#include "hdr/frames/plane_tools.h"
#include "hdr/masks/block_grid.h"
#include "hdr/masks/stages.h"
#include "mat/masks.h"

namespace tov {
namespace {

/// The pixels of `trace` in these cells, and everything well inside them.
Status refine(QcvParallelPool* pool, const ImageMat& cells, const ImageMat& trace, ImageMat& mask) {
    ImageMat inner, innerCells;
    TOV_TRY(matCopyTo(cells, innerCells));
    if (!clearedMask(mask, trace) || !clearedMask(inner, trace)) return Status::noMemory;
    // Erosion works on cells, before they are spread over pixels. Cells that survive two steps are
    // filled whole, while those nearer the edge keep only the pixels of the trace. The copy leaves
    // the caller's cells as they are.
    KME_Erode_N(innerCells.plane(), 2);
    hdrBlockGridToMask(cells.plane(), mask.plane());
    hdrBlockGridToMask(innerCells.plane(), inner.plane());
    maskAnd(pool, mask.plane(), trace.plane(), mask.plane());
    maskOr(pool, mask.plane(), inner.plane(), mask.plane());
    // The frames' outermost pixels are no good for comparing.
    hdrFillOutsideRect(mask.plane(), {5, 5, mask.cols - 5, mask.rows - 5});
    return Status::ok;
}

Status soften(QcvParallelPool* pool, const ImageMat& mask, ImageMat& weight) {
    // The blur runs on a copy, because the hard mask is still needed.
    TOV_TRY(matCopyTo(mask, weight));
    return KME_BoxBlur_Byte(pool, weight.plane(), 8, BoxGain::twice);
}

bool anySet(const ImageMat& mask) {
    for (int y = 0; y < mask.rows; ++y) {
        const uint8_t* const row = mask.row(y);
        if (std::any_of(row, row + mask.cols, [](uint8_t m) { return m != 0; })) return true;
    }
    return false;
}

}  // namespace

Status hdrMaskPixels(const HdrFrames& run, HdrMasks& masks, const BlockMasks& blocks, ImageMat& trace) {
    KME_Dilate_N(trace.plane(), 1);
    TOV_TRY(refine(run.pool, blocks.ghosts, trace, masks.ghostMask));
    TOV_TRY(refine(run.pool, blocks.highlights, trace, masks.saturationMask));
    subtractClampU8(run.pool, masks.ghostMask.plane(), masks.saturationMask.plane(), masks.ghostMask.plane());
    TOV_TRY(soften(run.pool, masks.ghostMask, masks.ghostWeight));
    TOV_TRY(soften(run.pool, masks.saturationMask, masks.saturationWeight));
    masks.ghostPresent = anySet(masks.ghostMask);
    masks.saturationPresent = anySet(masks.saturationMask);
    return Status::ok;
}

}  // namespace tov
