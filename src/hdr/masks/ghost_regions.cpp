/*
 * Decides for each region of moved cells whether it is a blown-out highlight or a ghost. It counts
 * the region's saturated, underlit, white and face cells, weighs them against the size and
 * whiteness of the grid, and writes the whole region to one of two masks. The cell masks for
 * brightness and motion and the skin mask must be filled beforehand.
 */
#include <algorithm>

#include "hdr/masks/block_grid.h"
#include "hdr/masks/mask_regions.h"
#include "hdr/masks/stages.h"

namespace tov {
namespace {

/// Cells of one region of motion.
struct RegionCounts {
    int all = 0;
    int saturated = 0;
    int underlit = 0;
    int white = 0;  ///< in the bright frame
    int faces = 0;
};

struct GridCounts {
    int all = 0;
    int white = 0;
};

/// A region differs because it is blown out, not because it moved. Darkness and faces speak for motion.
bool isHighlight(const RegionCounts& r, const GridCounts& grid) {
    if (r.saturated == r.all) return true;
    // In a grid of 6000 cells this takes regions of up to 19 cells.
    if (r.all < grid.all / 300 && r.saturated >= 1 && r.underlit == 0) return true;
    if (r.white < 3) return false;
    if (r.saturated >= 1 && r.underlit <= 4 && r.faces == 0) return true;
    if (r.faces == 0) {
        if (grid.white > grid.all / 8 && r.saturated >= 1 && r.underlit < r.all / 8) return true;
        if (r.saturated >= 33 && r.underlit < r.all / 16) return true;
    }
    // In a grid of 6000 cells, regions of up to 46 cells qualify; 46 / 64 = 0 then allows no
    // underlit cell.
    return 128 * r.all < grid.all && r.underlit <= r.all / 64 && r.faces < 2;
}

}  // namespace

Status hdrJudgeRegions(const HdrPeople& people, HdrMasks& masks, BlockMasks& blocks) {
    ImageMat faces;
    if (!clearedMask(faces, blocks.bright) || !clearedMask(blocks.highlights, blocks.bright) ||
        !clearedMask(blocks.ghosts, blocks.bright)) {
        return Status::noMemory;
    }
    hdrMaskToBlockGrid(people.skinMask.plane(), faces.plane());

    // The frame cells are counted too, here and in `white`.
    GridCounts grid{static_cast<int>(blocks.bright.total()), 0};
    for (int y = 0; y < blocks.bright.rows; ++y) {
        const int16_t* const row = blocks.bright.row<int16_t>(y);
        grid.white +=
            static_cast<int>(std::count_if(row, row + blocks.bright.cols, [](int b) { return b >= 251; }));
    }

    const MaskRegions regions(blocks.moved.plane(), true, 8);
    if (!regions) return Status::noMemory;
    masks.ghostWithHighlights = false;
    for (int r = 0; r < regions.count(); ++r) {
        RegionCounts counts;
        for (const auto [x, y] : regions.pixels(r)) {
            ++counts.all;
            counts.saturated += blocks.saturated.row(y)[x] != 0;
            counts.underlit += blocks.underlit.row(y)[x] != 0;
            counts.white += blocks.bright.row<int16_t>(y)[x] >= 253;
            counts.faces += faces.row(y)[x] != 0;
        }
        const bool highlight = isHighlight(counts, grid);
        ImageMat& verdict = highlight ? blocks.highlights : blocks.ghosts;
        for (const auto [x, y] : regions.pixels(r)) verdict.row(y)[x] = 255;
        // Once a ghost with at least three white cells is found, the flag stays set for the whole
        // picture.
        masks.ghostWithHighlights |= !highlight && counts.white >= 3;
    }
    return Status::ok;
}

}  // namespace tov
