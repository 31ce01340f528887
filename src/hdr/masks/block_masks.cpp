/*
 * Builds the cell masks that describe the two frames: where the picture is saturated, clipped or
 * underlit, and where something moved. Classification comes first, because the search for motion
 * takes its grid size from the bordered cells and consults the clipped and saturated masks. Motion
 * is found at three thresholds on the pixel differences, reduced to cells, and joined by letting
 * stronger regions pull in weaker ones. The saturated mask is then cut back where cells moved
 * without being clipped.
 */
#include <algorithm>
#include <cstdlib>

#include "base/numeric.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/masks/block_grid.h"
#include "hdr/masks/mask_regions.h"
#include "hdr/masks/stages.h"
#include "mat/map_pixels.h"
#include "mat/masks.h"

namespace tov {
namespace {

/// The outer cells see only part of the picture: they repeat the ones further in.
void replaceOuterCells(ImageMat& cells) {
    hdrFillOutsideRect(cells.plane(), {2, 2, cells.cols - 3, cells.rows - 3});
}

// Erosion comes first and removes what is too thin to survive it; the other order would close gaps
// instead.
void open(ImageMat& mask, int n) {
    KME_Erode_N(mask.plane(), n);
    KME_Dilate_N(mask.plane(), n);
}

// Reads the neighbours on all four sides, so `x` and `y` must be at least one cell away from the
// edges.
int slope(const ImageMat& blocks, int x, int y) {
    const int16_t* const row = blocks.row<int16_t>(y);
    return std::abs(blocks.row<int16_t>(y + 1)[x] - blocks.row<int16_t>(y - 1)[x]) +
           std::abs(row[x + 1] - row[x - 1]);
}

/// Where the difference exceeds 16 - `tolerance` + luma / 16, in patches wider than `patch` steps; and the
/// cells around them, closed over gaps.
struct Threshold {
    int tolerance;
    int patch;
    // Cells are dilated by 2 beforehand: 2 here only closes gaps, 1 also leaves regions a cell
    // wider all round.
    int shrink;
};
void hdrThresholdDiffToBlocks(const HdrFrames& run, const ImageMat& difference, ImageMat& mask,
                              ImageMat& cells, Threshold t) {
    const ImageMat& luma = run.frames[run.bright].work.y;
    // With tolerance 0 and luma 160, a pixel needs a difference above 16 + 10 = 26.
    mapPixels(run.pool, mask.plane(), difference.plane<const uint8_t>(), luma.plane<const uint8_t>(),
              [base = 16 - t.tolerance](int d, int y) { return d > base + (y >> 4) ? 255 : 0; });
    open(mask, t.patch);
    hdrMaskToBlockGrid(mask.plane(), cells.plane());
    replaceOuterCells(cells);
    KME_Dilate_N(cells.plane(), 2);
    KME_Erode_N(cells.plane(), t.shrink);
}

}  // namespace

Status hdrClassifyBlocks(const HdrFrames& run, BlockMasks& blocks) {
    TOV_TRY(matCopyMakeBorder(run.frames[run.bright].blocks, blocks.bright, 1, 1, 1, 1, kBorderReplicate));
    TOV_TRY(matCopyMakeBorder(run.frames[1 - run.bright].blocks, blocks.dark, 1, 1, 1, 1, kBorderReplicate));
    for (ImageMat* mask : {&blocks.saturated, &blocks.clipped, &blocks.underlit}) {
        if (!clearedMask(*mask, blocks.bright)) return Status::noMemory;
    }
    for (int y = 1; y < blocks.bright.rows - 1; ++y) {
        for (int x = 1; x < blocks.bright.cols - 1; ++x) {
            const bool clear = blocks.dark.row<int16_t>(y)[x] < 225;
            const bool white = blocks.bright.row<int16_t>(y)[x] > 224;
            // In integers, a bright slope of 5 gives 15 / 2 = 7, so a dark slope of 8 counts.
            // Where the bright frame is flat, any dark slope does.
            const bool washedOut = slope(blocks.dark, x, y) > 3 * slope(blocks.bright, x, y) / 2;
            blocks.saturated.row(y)[x] = white || washedOut ? 255 : 0;
            blocks.clipped.row(y)[x] = white && clear ? 255 : 0;
        }
    }
    for (ImageMat* mask : {&blocks.clipped, &blocks.saturated}) {
        replaceOuterCells(*mask);
        open(*mask, 1);
    }
    maskOr(nullptr, blocks.saturated.plane(), blocks.clipped.plane(), blocks.saturated.plane());
    TOV_TRY(KME_FillCloseHoleInRegion(blocks.saturated.plane(), 128));

    mapPixels(nullptr, blocks.underlit.plane(), blocks.dark.plane<const int16_t>(),
              [](int value) { return value < 32 ? 255 : 0; });
    return dropSmallRegions(blocks.underlit.plane(), static_cast<int>(blocks.dark.total() / 300));
}

Status hdrFindMotion(const HdrFrames& run, const FrameDifference& difference, BlockMasks& blocks,
                     ImageMat& trace) {
    ImageMat mask, strong, clear, faint;
    for (ImageMat* cells : {&strong, &clear, &faint}) {
        if (!clearedMask(*cells, blocks.bright)) return Status::noMemory;
    }
    if (!clearedMask(mask, difference.plain) || !clearedMask(trace, difference.plain)) {
        return Status::noMemory;
    }
    const int limit = static_cast<int>(clampTo<int64_t>(run.param.lGhostThreshold, -255, 255));
    // For a limit of 0 the base differences are 22, 16 and 10, from strong to faint. `mask` is
    // scratch for the first two calls, while `trace` keeps the faintest pixels for the caller.
    hdrThresholdDiffToBlocks(run, difference.robust, mask, strong, {limit - 6, 2, 2});
    hdrThresholdDiffToBlocks(run, difference.plain, mask, clear, {limit, 1, 1});
    hdrThresholdDiffToBlocks(run, difference.plain, trace, faint, {limit + 6, 1, 2});

    // Strong differences are motion, and so are regions of weaker ones that touch them. Cells where only the
    // bright frame is white differ anyway and need more than a touch of the middle threshold.
    const Plane<uint8_t> clipped = blocks.clipped.plane();
    ImageMat large;
    TOV_TRY(matCopyTo(strong, large));
    TOV_TRY(matCopyTo(strong, blocks.moved));
    const Plane<uint8_t> moved = blocks.moved.plane();
    const auto without = [](int a, int b) { return a & ~b; };
    // Small strong patches leave `large` but stay in `strong`: they still count as motion and can
    // pull in faint cells, but not those of the middle threshold.
    TOV_TRY(dropSmallRegions(large.plane(), 64));
    mapPixels(nullptr, clear.plane(), clear.plane<const uint8_t>(), blocks.clipped.plane<const uint8_t>(),
              without);
    TOV_TRY(GrowMaskByOverlappingRegions(large.plane(), clear.plane(), 2, clipped, moved));
    TOV_TRY(GrowMaskByOverlappingRegions(strong.plane(), faint.plane(), 2, {}, moved));

    // A saturated cell loses its mark if it moved and isn't clipped. This reads `moved` before its
    // holes are filled, so cells added by the filling keep theirs.
    mapPixels(nullptr, blocks.saturated.plane(), blocks.saturated.plane<const uint8_t>(),
              blocks.moved.plane<const uint8_t>(), blocks.clipped.plane<const uint8_t>(),
              [](int saturated, int motion, int clip) { return saturated & ~(motion & ~clip); });
    TOV_TRY(KME_FillCloseHoleInRegion(moved, 128));
    open(blocks.moved, 1);
    return Status::ok;
}

}  // namespace tov
