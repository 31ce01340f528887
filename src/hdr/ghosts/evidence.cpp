/*
 * Turns the measured differences between the frames into masks of cells and pixels, on which the
 * ghost stage later bases its verdicts. ClassifyGhostBlocks() drives it: the differences pass
 * three thresholds, from strict to lenient, and are reduced to cells, the histograms yield the
 * shadow levels, and the mean levels of the cells tell which frame shows more. judgeDifferences()
 * then lets the strictest marks grow over the weaker ones that overlap them. GhostCells::create()
 * and GhostPixels::create() have to come first, since their masks are filled here in place and the
 * level grids are read with their border.
 */
#include "hdr/ghosts/evidence.h"

#include <cstdlib>

#include "hdr/ghosts/differences.h"
#include "hdr/masks/mask_regions.h"
#include "imgproc/parallel/bands.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace tov {
namespace {

// Levels of luma or of a cell's mean. The first is also the floor of both shadow levels: neither
// search below returns less than 64.
constexpr int kLeastValley = 64, kWhite = 225, kBlack = 32;
constexpr int kLargestHole = 128;  ///< in cells

// ---- levels ----

/// The emptiest level of the reference below the one up to which it is as full as the brightest frame is
/// below white.
int findValley(const HdrHistogram& reference, const HdrHistogram& bright) {
    int64_t dim = 0, sum = 0;
    // Equal shares of pixels carry level 192 of the brightest frame over to the reference: if 70%
    // of the one lie below 192, `end` becomes the level at which the other has passed 70% too.
    for (size_t i = 0; i < 192; ++i) dim += bright[i];
    size_t end = 0;
    while (end < 256 && (sum += reference[end]) <= dim) ++end;
    size_t valley = kLeastValley;
    int64_t least = INT64_MAX;
    // Levels are weighed 1-2-1 with their neighbours, so that a single empty one doesn't decide
    // alone; on a tie the lower level stays. If `end` has reached 256 the loop is skipped, which
    // also keeps `i + 1` inside the histogram, and 64 is returned.
    for (size_t i = kLeastValley; end < 256 && i < end; ++i) {
        const int64_t pixels = int64_t{reference[i - 1]} + 2 * int64_t{reference[i]} + reference[i + 1];
        if (pixels < least) valley = i;
        least = std::min(least, pixels);
    }
    return static_cast<int>(valley);
}

/// Above it the darkest frame has as many pixels as the reference from 192 on.
int findDarkLimit(const HdrHistogram& reference, const HdrHistogram& dark) {
    int64_t bright = 0, sum = 0;
    for (size_t i = 192; i < 256; ++i) bright += reference[i];
    // Counts down from white. If the reference has 1000 pixels from 192 on and the darkest frame
    // has 990 from 171 on but 1020 from 170 on, the result is 170.
    for (size_t i = 255; i > kLeastValley; --i)
        if ((sum += dark[i]) > bright) return static_cast<int>(i);
    return kLeastValley;
}

// ---- differences that count ----

struct Threshold {
    int dark, bright;  ///< how much less than 16 levels counts in black; in white 16 and 32 levels more do
    bool close;        ///< joins differences from the darkest frame instead of dropping thin ones
};

struct Marks {
    Mask dark, bright;
};

void markDifferences(const GhostDifferences& d, ConstMask luma, Mask FrameDifferences::*form,
                     const Threshold& t, const Marks& marks) {
    // Pixels outside `covered` aren't written and keep what the masks held.
    for (int y = d.covered.top; y < d.covered.bottom; ++y)
        for (int x = d.covered.left; x < d.covered.right; ++x) {
            const int level = luma.at(x, y);
            // Without an offset, a reference level of 160 asks for more than 16 + 10 = 26 from the
            // darkest frame and more than 16 + 20 = 36 from the brightest.
            marks.dark.at(x, y) = 16 - t.dark + level / 16 < (d.dark.*form).at(x, y) ? 255 : 0;
            marks.bright.at(x, y) = 16 - t.bright + 2 * level / 16 < (d.bright.*form).at(x, y) ? 255 : 0;
        }
}

void cleanMarks(const Threshold& t, const Marks& marks) {
    if (t.close) {
        // Growing by 1, shrinking by 2 and growing by 1 again joins marks across small gaps, yet
        // leaves their outline about where it was.
        growAndShrink(marks.dark, 1, 2);
        KME_Dilate_N(marks.dark, 1);
    } else {
        openMask(marks.dark, 1);
    }
    openMask(marks.bright, 1);
}

/// Cells by how large the differences are in them.
struct DifferentCells {
    // The Strong pair has lower thresholds than the Plain pair and so marks more: at level 160 a
    // difference from the darkest frame must exceed 16 there, against 20.
    Mask darkPlain, brightPlain, darkStrong, brightStrong, colour;
    MaskSet memory;

    Status create(ConstMask cells) {
        TOV_TRY(memory.create(5, cells));
        darkPlain = memory[0];
        brightPlain = memory[1];
        darkStrong = memory[2];
        brightStrong = memory[3];
        colour = memory[4];
        return Status::ok;
    }
};

Status findDifferences(const GhostShot& shot, const GhostDifferences& d, GhostCells& cells,
                       GhostPixels& pixels, DifferentCells& different) {
    constexpr int kOffset = 6;  // of all thresholds
    // A larger offset lowers the threshold. Only the strictest rule, without an offset, looks at
    // `near`; its marks become the seeds that the others extend.
    const struct {
        Threshold threshold;
        Mask FrameDifferences::*form;
        Marks cells;
    } rules[] = {
        {{0, 0, false}, &FrameDifferences::near, {cells.darkDiff, cells.brightDiff}},
        {{kOffset, kOffset, true}, &FrameDifferences::plain, {different.darkPlain, different.brightPlain}},
        {{kOffset + 4, kOffset + 6, true},
         &FrameDifferences::plain,
         {different.darkStrong, different.brightStrong}}};
    MaskSet memory;
    TOV_TRY(memory.create(5, pixels.darkDiff));
    const Marks marks[] = {
        {memory[0], memory[1]}, {memory[2], memory[3]}, {pixels.darkDiff, pixels.brightDiff}};
    const Mask raw = memory[4];
    const ConstMask luma = shot.matched(kReference);
    // A rule writes to its own masks and only reads the shared differences and luma; `raw` belongs
    // to the second rule alone. So the rules can run side by side.
    forBands(shot.pool, 3, bands(3), [&](int first, int end, int) {
        for (int i = first; i < end; ++i) {
            markDifferences(d, luma, rules[i].form, rules[i].threshold, marks[i]);
            // Taken before cleanMarks() opens the mask and drops its thin marks.
            if (i == 1) copy(marks[i].bright, raw);
            cleanMarks(rules[i].threshold, marks[i]);
            markCells(marks[i].dark, rules[i].cells.dark);
            markCells(marks[i].bright, rules[i].cells.bright);
        }
    });
    // Has to wait for the bands, as the third rule fills `pixels.brightDiff` and the second one
    // `raw`. Thin marks that opening took from the third rule's mask come back if they also pass
    // the second rule's higher threshold.
    setWhere(pixels.brightDiff, raw);
    markCells(d.colour, different.colour);
    return Status::ok;
}

// ---- what each frame shows ----

int gradient(LevelGrid levels, int x, int y) {
    // Needs a neighbour on all four sides, which is why classifyCells() leaves out the outermost
    // ring of cells.
    return (std::abs(levels.at(x, y - 1) - levels.at(x, y + 1)) +
            std::abs(levels.at(x - 1, y) - levels.at(x + 1, y))) >>
           1;
}

/// The frame with the steepest changes for its level shows most.
void classifyCell(GhostCells& c, int x, int y, int valley) {
    const int d = c.dark.at(x, y), r = c.reference.at(x, y), b = c.bright.at(x, y);
    bool dark = false, bright = false;
    if (r >= kWhite) {
        dark = true;
    } else if (r >= valley) {
        // Multiplying crosswise replaces division: `ofBright` against `own` compares the brightest
        // frame's gradient per level with one and a half times the reference's. With r = 150, b =
        // 200 and gradients of 20, 10 and 10 in the darkest frame, the reference and the
        // brightest, `ofDark` is 19 * 200 = 3800, `own` 3000 and `ofBright` 1500, so the darkest
        // frame wins. Because of the 1 taken off, a gradient of 1 there can't win.
        const int ofDark = (gradient(c.dark, x, y) - 1) * b, own = b * gradient(c.reference, x, y) * 3 / 2,
                  ofBright = gradient(c.bright, x, y) * r;
        const bool darkShowsMore = ofDark > own;
        // At most one of the two is set; a tie between them goes to the darkest frame.
        dark = darkShowsMore && ofBright <= ofDark;
        bright = ofBright > (darkShowsMore ? ofDark : own);
    } else {
        // Where the reference is black, even a white brightest frame is taken; in lighter shadows
        // it must stay below 225.
        bright = r < kBlack || b < kWhite;
    }
    c.darkDetail.at(x, y) = dark ? 255 : 0;
    c.brightDetail.at(x, y) = bright ? 255 : 0;
    c.refSat.at(x, y) = r >= kWhite && d < kWhite ? 255 : 0;
    c.darkBlack.at(x, y) = d < kBlack ? 255 : 0;
    c.brightSat.at(x, y) = b >= kWhite ? 255 : 0;
}

Status classifyCells(GhostCells& c, int valley) {
    for (int y = 1; y < c.darkDetail.height - 1; ++y)
        for (int x = 1; x < c.darkDetail.width - 1; ++x)
            classifyCell(c, x, y, std::max(valley, kLeastValley));
    for (const Mask& m : {c.darkDetail, c.brightDetail, c.refSat}) coverEdges(m);
    TOV_TRY(dropSmallRegions(c.darkBlack, 40));
    for (const Mask& m : {c.refSat, c.darkDetail, c.brightDetail}) openMask(m, 1);
    // Follows the opening, so that what is left of `refSat` counts as detail of the darkest frame
    // in any case, and precedes the filling of holes, which then sees both together.
    setWhere(c.darkDetail, c.refSat);
    TOV_TRY(KME_FillCloseHoleInRegion(c.brightDetail, kLargestHole));
    TOV_TRY(KME_FillCloseHoleInRegion(c.darkDetail, kLargestHole));
    for (const Mask& m : {c.darkDetail, c.brightDetail, c.refSat}) coverEdges(m, 2);
    return Status::ok;
}

// ---- regions that differ ----

/// Regions too small to lead on to weaker differences are left out.
Status largeRegions(ConstMask from, Mask to) {
    copy(from, to);
    return dropSmallRegions(to, 64);
}

void joinDifferences(GhostCells& c, DifferentCells& d, bool faces, Mask scratch) {
    for (const Mask& m : {c.darkDiff, c.brightDiff, d.darkStrong, d.brightStrong}) coverEdges(m);
    // Takes the colour marks before they are opened at the end, so small ones still reach
    // `brightStrong`.
    setWhere(d.brightStrong, d.colour);
    growAndShrink(c.darkDiff, 2, 2);
    growAndShrink(d.darkStrong, faces ? 1 : 2, faces ? 1 : 2);
    // Shrinks by less than it grew, so these marks end up about a cell wider.
    growAndShrink(d.darkPlain, 2, 1);
    growAndShrink(c.brightDiff, 2, 2);
    growAndShrink(d.brightStrong, 2, 2);
    // Both radii have to start from the same marks, hence the copy.
    copy(d.brightPlain, scratch);
    growAndShrink(scratch, 2, 2);
    growAndShrink(d.brightPlain, 4, 4);
    setWhere(d.brightPlain, scratch);  // which keeps more along the edges
    openMask(d.colour, 2);
}

/// Strong differences from the darkest frame lead on to weaker ones beside them, but not into what only the
/// reference shows white.
Status growDark(GhostCells& c, DifferentCells& d, bool restless, const MaskSet& scratch) {
    const Mask seeds = scratch[0], large = scratch[1];
    // `darkDiff` receives the result of the growth, so the seeds are kept apart from it.
    copy(c.darkDiff, seeds);
    TOV_TRY(largeRegions(seeds, large));
    clearWhere(d.darkPlain, c.refSat);
    TOV_TRY(GrowMaskByOverlappingRegions(large, d.darkPlain, 2, c.refSat, c.darkDiff));
    TOV_TRY(GrowMaskByOverlappingRegions(seeds, d.darkStrong, restless ? 3 : 2, {}, c.darkDiff));
    // What differs from the darkest frame no longer counts as its detail, unless only the
    // reference is white there. growBright() reads `darkDetail`, so it has to run after this.
    copy(c.darkDiff, seeds);
    clearWhere(seeds, c.refSat);
    clearWhere(c.darkDetail, seeds);
    return Status::ok;
}

Status growBright(GhostCells& c, DifferentCells& d, bool bayer, const MaskSet& scratch) {
    const Mask seeds = scratch[0], large = scratch[1], white = scratch[2];
    copy(c.brightDiff, seeds);
    TOV_TRY(largeRegions(seeds, large));
    // White cells of the brightest frame hold back the weakest seeds' growth too; the later calls
    // are held back by `darkDetail` alone.
    copy(c.darkDetail, white);
    setWhere(white, c.brightSat);
    TOV_TRY(GrowMaskByOverlappingRegions(large, d.brightPlain, 2, white, c.brightDiff));
    TOV_TRY(GrowMaskByOverlappingRegions(seeds, d.brightStrong, 2, c.darkDetail, c.brightDiff));
    // Colour then leads to no growth of its own, though joinDifferences() has already put it into
    // `brightStrong`.
    if (bayer) return Status::ok;
    clearWhere(d.colour, c.darkDetail);
    return GrowMaskByOverlappingRegions(seeds, d.colour, 2, c.darkDetail, c.brightDiff);
}

Status judgeDifferences(const GhostShot& shot, GhostCells& cells, DifferentCells& different, bool restless) {
    MaskSet scratch;
    TOV_TRY(scratch.create(3, cells.darkDiff));
    joinDifferences(cells, different, shot.faces, scratch[0]);
    TOV_TRY(growDark(cells, different, restless, scratch));
    TOV_TRY(growBright(cells, different, shot.mosaic, scratch));
    for (const Mask& m : {cells.brightDiff, cells.darkDiff}) {
        TOV_TRY(KME_FillCloseHoleInRegion(m, kLargestHole));
        openMask(m, 1);
    }
    return Status::ok;
}

/// The exposure stage leaves the blocks of each frame without a frame around them.
Status extendLevels(int frameCount, ShotBlocks& blocks) {
    const auto packed = Buf<int16_t>::alloc(blocks.gridCells());
    if (!packed) return Status::noMemory;
    for (int k = 0; k < frameCount; ++k) {
        auto* const levels = reinterpret_cast<int16_t*>(blocks.blockGrid(k));
        // The bordered grid goes back into the buffer that held the packed one, so the source must
        // be moved out first. A second call would take the border for picture.
        std::copy_n(levels, packed.size(), packed.data());
        KME_ExtendSize_Int16(packed.data(), levels, blocks.frameGridCols - 2, blocks.frameGridRows - 2);
    }
    return Status::ok;
}

/// Where frames are black or white, they decide nothing.
void findLost(const ShotByRole& shot, const ShadowLevels& levels, GhostPixels& pixels) {
    constexpr int kBright = 192;
    // With a valley at 90 and a dark limit of 70, only pixels below 70 count as lost.
    const int limit = std::min(std::max(levels.reference, kLeastValley), levels.dark);
    combine(
        pixels.darkBlack, [=](int, int luma) { return luma < limit ? 255 : 0; }, shot.reduced(kDarkest));
    combine(
        pixels.brightSat, [=](int, int luma) { return luma > kBright ? 255 : 0; }, shot.reduced(kBrightest));
}

}  // namespace

Status GhostCells::create(const GhostShot& shot, ShotBlocks& blocks) {
    TOV_TRY(memory.create(7, blocks.frameGridCols, blocks.frameGridRows));
    TOV_TRY(extendLevels(shot.frameCount, blocks));
    int next = 0;
    for (Mask* m : {&darkDiff, &brightDiff, &darkDetail, &brightDetail, &refSat, &darkBlack, &brightSat})
        *m = memory[next++];
    const auto levels = [&](HdrRole role) {
        // A view into the grid that `blocks` owns, which must outlive it. The pitch is in bytes,
        // two for each level.
        return LevelGrid{reinterpret_cast<const int16_t*>(blocks.blockGrid(shot.exposures.frameOf(role))),
                         blocks.frameGridCols, blocks.frameGridRows, ptrdiff_t{blocks.frameGridCols} * 2};
    };
    dark = levels(kDarkest);
    reference = levels(kReference);
    bright = levels(kBrightest);
    return Status::ok;
}

Status GhostPixels::create(ReducedSize size) {
    TOV_TRY(memory.create(4, size.width, size.height));
    darkDiff = memory[0];
    brightDiff = memory[1];
    darkBlack = memory[2];
    brightSat = memory[3];
    return Status::ok;
}

ShadowLevels findShadowLevels(const ShotByRole& shot) {
    return {findValley(shot.lumas(kReference), shot.lumas(kBrightest)),
            findDarkLimit(shot.lumas(kReference), shot.lumas(kDarkest))};
}

Status ClassifyGhostBlocks(const GhostShot& shot, const ShotAlignment& alignment, ShotGhosts& ghosts,
                           GhostCells& cells, GhostPixels& pixels) {
    GhostDifferences differences;
    DifferentCells different;
    TOV_TRY(measureDifferences(shot, alignment, ghosts, differences));
    TOV_TRY(different.create(cells.darkDiff));
    const int moved =
        addMovedCorners(shot, alignment, shot.size().plane(ghosts.deghostRegionMask), differences);
    for (const FrameDifferences& d : {differences.dark, differences.bright})
        for (const Mask& m : {d.near, d.plain}) hdrFillOutsideRect(m, differences.covered);
    // Thin colour marks count only if corners have moved.
    if (moved == 0) openMask(differences.colour, 1);
    // The highest threshold for the brightest frame is 16 + 31 = 47, so a colour mark of 255
    // passes it however alike the lumas are.
    combine(
        differences.bright.near, [](int a, int b) { return std::max(a, b); }, differences.colour);
    TOV_TRY(findDifferences(shot, differences, cells, pixels, different));

    const ShadowLevels levels = findShadowLevels(shot);
    ghosts.deghostLumaLevel = levels.reference;
    findLost(shot, levels, pixels);
    // Must come before judgeDifferences(), which reads `refSat`, `darkDetail` and `brightSat` and
    // changes the second.
    TOV_TRY(classifyCells(cells, levels.reference));
    return judgeDifferences(shot, cells, different, differences.restless);
}

}  // namespace tov
