/*
 * Decides for each cell of a block how much the reference, the darkest and the brightest frame
 * contribute, or marks why a frame is left out. openBlock first loads the cells' levels and
 * colours into a BlockSlot, and the weighing functions read them there and write their weights
 * beside them. With three frames weighAll measures the differences in the pixels and lets a set of
 * rules turn them into weights; otherwise weighTwo goes by the reference's level alone. Both
 * finally repair the edge cells of frames that have moved.
 */
#include "hdr/light/cell_weights.h"

#include <algorithm>
#include <cstdlib>

#include "hdr/light/cell_maps.h"
#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

constexpr int kFull = 256;

// ---- measures ----

/// What counts as different, and as clipped.
struct Measure {
    int most, big, clippedFrom;
    bool clippedInOther;  ///< else in the reference
};
// Against the darkest frame a sample adds 64 to the sum at most, and clipping is looked for in the
// reference from 252. Against the brightest the full difference counts, and clipping is looked for
// in that frame from 249.
constexpr Measure kDarkMeasure{64, 64, 252, false}, kBrightMeasure{255, 32, 249, true};

struct Difference {
    uint32_t count = 0, sum = 0, big = 0, clipped = 0;
    // Without samples the mean is 0, so a frame that wasn't compared looks to the rules like one
    // that fits.
    int mean() const { return count ? static_cast<int>(sum / count) : 0; }
};

struct CellPlace {
    int x, y, width, lastRow;  ///< rows up to y + lastRow
};

/// Every second column of every second row. Of the other frame, which lies (dx, dy) further back, only
/// columns 0 to `lastColumn` are read.
Difference compareCell(const Measure& m, const uint8_t* reference, const uint8_t* other, int pitch,
                       const CellPlace& cell, const uint8_t* table, HdrShift by, int lastColumn) {
    Difference d;
    const int x0 = cell.x - by.dx;
    // The first column is the smallest even one that isn't left of the other frame: x0 = -3 and x0
    // = -4 both give 4. Staying even keeps the same sampling grid in the reference.
    const int first = x0 < 0 ? (1 - x0) / 2 * 2 : 0, end = std::min(cell.width, lastColumn - x0 + 1);
    for (int y = 0; y <= cell.lastRow; y += 2) {
        const uint8_t* const a = reference + ptrdiff_t{cell.y + y} * pitch + cell.x;
        const uint8_t* const b = other + ptrdiff_t{cell.y + y - by.dy} * pitch + x0;
        for (int x = first; x < end; x += 2) {
            const int away = std::abs(table[b[x]] - a[x]);
            ++d.count;
            d.sum += static_cast<uint32_t>(std::min(away, m.most));
            d.big += away > m.big;
            // Clipping is judged on the raw sample, before the table brings it to the reference's
            // level.
            d.clipped += (m.clippedInOther ? b[x] : a[x]) >= m.clippedFrom;
        }
    }
    return d;
}

// ---- weights ----

struct Weights {
    int own, dark, bright;
};

struct Cell {
    int luma, darkLuma, colour;
    Difference dark, bright;
};

struct CellRules : CellLevels {
    // Falls to 0 at the highlight level: with a slope of 8 and a highlight of 240, a luma of 220
    // gives 160, and 208 or less gives 256. shadowRamp is its mirror image, 0 at the shadow level
    // and rising as it gets darker.
    int highlightRamp(int luma) const {
        return std::clamp(tone.highlightSlope * (tone.highlight - luma), 0, kFull);
    }
    int shadowRamp(int luma) const { return std::clamp(tone.shadowSlope * (tone.shadow - luma), 0, kFull); }

    Weights weigh(const Cell& c) const {
        // Highlights begin 32 levels early, where the ramp may still leave the reference a share.
        // A dark cell that is clipped twice or more in the brightest frame goes to middle instead.
        if (c.luma >= tone.highlight - 32) return highlight(c);
        return c.luma < tone.shadow && c.bright.clipped <= 1 ? shadow(c) : middle(c);
    }

    Weights highlight(const Cell& c) const {
        const int mean = c.dark.mean();
        Weights w{0, kFull, 0};
        if (c.luma < tone.highlight) {
            w.own = highlightRamp(c.luma);
            // If the darkest frame doesn't fit, the reference keeps its share of the ramp and the
            // rest is given to nobody.
            w.dark = c.dark.big <= 16 && mean <= 32 ? kFull - w.own : kMismatch;
        } else if ((mean >= 32 || c.dark.big >= 32) && 50 * c.dark.clipped < c.dark.count) {
            // The reference takes over when less than 1/50 of its samples are clipped, that is up
            // to 5 of 256. With more of them clipped, a difference is to be expected and the
            // darkest frame stays.
            w = {kFull, c.colour < 20 ? kMismatch : kGhost, 0};
        }
        if (c.bright.clipped < 2) return w;
        w.bright = kClipped;
        // Most of the cell is clipped in the brightest frame and the darkest differs little
        // enough, so the darkest takes it all, even what the ramp or a mark gave to the reference.
        if (mean <= 63 && c.bright.clipped >= 129 && c.dark.big <= 63) w = {0, kFull, kClipped};
        return w;
    }

    Weights shadow(const Cell& c) const {
        const int mean = c.bright.mean(), darkMean = c.dark.mean();
        Weights w{0, 0, kFull};
        if (c.luma > tone.shadowFull) {
            const int ramp = shadowRamp(c.luma);
            // A ramp of 100 gives the reference 156 and the brightest frame 100. If that frame
            // doesn't fit it gets a mark, and the reference still has just 156.
            w = {kFull - ramp, 0, c.bright.big <= 32 && mean <= 16 ? ramp : kGhost};
        } else if (mean > (16 * c.luma + 256) >> 6 || c.bright.big > 32) {
            // The limit for the mean grows with the level by a quarter, from 4 up: at a luma of 20
            // it is (320 + 256) >> 6 = 9.
            w = {kFull, 0, kGhost};
        }
        w.dark = c.darkLuma >= c.luma ? kClipped : 0;
        // Brought to the reference's level, the darkest frame's mean is at least 19 away. The
        // clamp keeps the index inside the table.
        const bool off = std::abs(toReference[kDarkest][static_cast<size_t>(std::clamp(c.darkLuma, 0, 255))] -
                                  c.luma) >= 19;
        // A level of 33 is asked for because below it the darkest frame is too dark to prove a
        // mismatch; it then keeps 0.
        if ((darkMean > 32 || darkMean > c.luma) && c.darkLuma < c.luma && c.darkLuma >= 33 && off)
            w.dark = kMismatch;
        return w;
    }

    Weights middle(const Cell& c) const {
        const int mean = c.bright.mean();
        const bool brightFits = mean <= 18 && c.bright.big <= 32;
        Weights w{kFull, 0, kGhost};
        if (c.darkLuma > 32 && (c.dark.mean() > 18 || c.dark.big > 32)) w.dark = kMismatch;
        if (c.bright.clipped > 1) {
            w.bright = kClipped;
        } else if (brightFits) {
            // Comes on top of the reference's full weight, so the sum exceeds 256: a luma of 100
            // adds 112, one of 64 or less adds 256, and from 128 on nothing is added.
            w.bright = std::clamp(4 * (128 - c.luma), 0, kFull);
        }
        // Very dark cells without much colour come from the brightest frame alone. This also
        // replaces a kClipped set above.
        if (c.luma <= 31 && brightFits && c.colour <= 20) w = {0, w.dark, kFull};
        return w;
    }
};

/// The quicker rules compare only the frame that matters most at the reference's level.
struct QuickRules : CellRules {
    // Between the two thresholds the nearer one decides, and a tie goes to the brightest frame:
    // with 64 and 200, a luma of 140 compares the darkest, 132 the brightest.
    bool comparesDark(int luma) const {
        if (luma >= tone.highlightStart) return true;
        return luma >= tone.shadow && luma - tone.shadow > tone.highlightStart - luma;
    }
    // Hides the function of the base class and isn't virtual; weighAll calls it because it is
    // given the rules by their own type. Each branch reads the difference of the frame that
    // comparesDark chose for that level.
    Weights weigh(const Cell& c) const {
        const int dark = c.dark.mean(), bright = c.bright.mean();
        if (c.luma >= tone.highlightStart) {
            const int ramp = highlightRamp(c.luma);
            if (c.luma < tone.highlight)
                return {ramp, c.dark.big <= 64 && dark <= 32 ? kFull - ramp : kMismatch, 0};
            if (dark <= 31 && c.dark.big < 64) return {0, kFull, 0};
            // Without colour no frame gets any weight here, which is the kind of cell that
            // giveEachCellWeight fills.
            return c.colour > 19 ? Weights{kFull, kMismatch, 0} : Weights{0, kGhost, 0};
        }
        if (c.luma < tone.shadow) {
            const int ramp = shadowRamp(c.luma);
            if (c.luma > tone.shadowFull)
                return {kFull - ramp, 0, c.bright.big <= 64 && bright <= 16 ? ramp : kGhost};
            // The brightest frame may differ by half the level: at a luma of 20 a mean of 11 is
            // too much.
            return bright > c.luma >> 1 || c.bright.big >= 65 ? Weights{kFull, 0, kGhost}
                                                              : Weights{0, 0, kFull};
        }
        if (comparesDark(c.luma)) {
            const bool off = c.darkLuma >= 33 && c.darkLuma < c.luma && (dark > 8 || c.dark.big > 64);
            // In this range the reference keeps its full weight; the other frames get a mark or 0.
            return {kFull, off ? kMismatch : c.darkLuma >= c.luma ? kClipped : 0, 0};
        }
        return {kFull, 0, c.bright.clipped > 1 ? kClipped : bright > 8 || c.bright.big >= 65 ? kGhost : 0};
    }
};

// ---- blocks ----

void set(BlockSlot& slot, size_t cell, const Weights& w) {
    // Marks survive the cast: -1 is stored as 65535 and becomes -1 again when a CellMap reads the
    // grid as signed.
    slot.weights[kReference][cell] = static_cast<uint16_t>(w.own);
    slot.weights[kDarkest][cell] = static_cast<uint16_t>(w.dark);
    slot.weights[kBrightest][cell] = static_cast<uint16_t>(w.bright);
}

/// The outermost cells of a frame that has moved repeat their neighbours.
void coverEdges(uint16_t* weights, int cols, int rows, HdrShift by) {
    constexpr int kClear = 4;
    // A move of less than 4 pixels leaves the edges alone. Both sides are overwritten whichever
    // way the frame moved.
    if (std::abs(by.dx) >= kClear && cols > 1)
        for (uint16_t* row = weights; row < weights + cols * rows; row += cols) {
            row[0] = row[1];
            row[cols - 1] = row[cols - 2];
        }
    if (std::abs(by.dy) < kClear || rows < 2) return;
    // Runs after the columns, so that a corner takes the value of the cell diagonally inside it.
    std::copy_n(weights + cols, cols, weights);
    std::copy_n(weights + (rows - 2) * cols, cols, weights + (rows - 1) * cols);
}

bool showsNothing(const __tag_rect& r) { return r.right <= r.left || r.bottom <= r.top; }

/// `compares(luma)` says whether the darkest and the brightest frame are looked at.
template <class Rules, class Compares>
void weighAll(const Rules& rules, CellGrid grid, const BlockFrames& f, BlockSlot& slot, Compares compares) {
    // The frame pointers, the width and the height are those of the block, not of the picture: 256
    // pixels in 8 columns make cells of 32.
    const int width = f.width / grid.cols, height = f.height / grid.rows;
    for (int i = 0; i < grid.count(); ++i) {
        const auto at = static_cast<size_t>(i);
        // Where the block has no valid area the reference takes everything, no pixels are read,
        // and the edges aren't touched afterwards.
        if (showsNothing(slot.valid)) {
            set(slot, at, {kFull, 0, 0});
            continue;
        }
        // The last row is included, so height - 2 makes 32 rows end at row 30, the last even one.
        const CellPlace place{i % grid.cols * width, i / grid.cols * height, width, height - 2};
        Cell cell{slot.luma[kReference][at],
                  slot.luma[kDarkest][at],
                  std::abs(slot.colour[0][at]) + std::abs(slot.colour[1][at]),
                  {},
                  {}};
        const auto [dark, bright] = compares(cell.luma);
        if (dark)
            cell.dark = compareCell(kDarkMeasure, f.reference, f.darkest, f.pitch, place,
                                    rules.toReference[kDarkest].data(), f.darkestBy, f.width - 1);
        // Without a brightest frame its difference stays empty, with a mean of 0.
        if (bright && f.brightest)
            cell.bright = compareCell(kBrightMeasure, f.reference, f.brightest, f.pitch, place,
                                      rules.toReference[kBrightest].data(), f.brightestBy, f.width - 1);
        set(slot, at, rules.weigh(cell));
    }
    if (showsNothing(slot.valid)) return;
    coverEdges(slot.weights[kDarkest].data(), grid.cols, grid.rows, f.darkestBy);
    coverEdges(slot.weights[kBrightest].data(), grid.cols, grid.rows, f.brightestBy);
}

struct Compared {
    bool dark, bright;
};

constexpr auto kCompareBoth = [](int) { return Compared{true, true}; };

// Compares no pixels and sets no marks. Below highlightStart the reference has all 256; above it,
// the darkest frame gets what the ramp takes away, so the two always add up to 256. The brightest
// frame's weights aren't written.
void weighTwo(const CellRules& rules, CellGrid grid, HdrShift by, BlockSlot& slot) {
    for (size_t i = 0; i < static_cast<size_t>(grid.count()); ++i) {
        const int luma = slot.luma[kReference][i];
        const int own =
            showsNothing(slot.valid) || luma < rules.tone.highlightStart ? kFull : rules.highlightRamp(luma);
        slot.weights[kReference][i] = static_cast<uint16_t>(own);
        slot.weights[kDarkest][i] = static_cast<uint16_t>(kFull - own);
    }
    if (!showsNothing(slot.valid)) coverEdges(slot.weights[kDarkest].data(), grid.cols, grid.rows, by);
}

}  // namespace

// Both arrays are cleared first, so cells beyond the right or lower end of the picture read as 0.
// slot.valid isn't set here, though the weighing functions depend on it.
void openBlock(const CellMeans& means, CellGrid grid, int blockX, int blockY, BlockSlot& slot) {
    const ShotBlocks& blocks = means.blocks;
    const ShotCorrections& colours = means.corrections;
    slot.luma = {};
    slot.colour = {};
    for (int y = 0; y < grid.rows && blockY * grid.rows + y < blocks.blockRows; ++y)
        for (int x = 0; x < grid.cols && blockX * grid.cols + x < blocks.blockCols; ++x) {
            const auto to = static_cast<size_t>(y * grid.cols + x);
            const int64_t col = blockX * grid.cols + x, row = blockY * grid.rows + y;
            for (HdrRole role : {kReference, kDarkest, kBrightest})
                slot.luma[role][to] = static_cast<int16_t>(
                    blocks.blockGrid(means.exposures.frameOf(role))[row * blocks.blockCols + col]);
            // The colour grids have a border of one cell, unlike the blocks' own: with 10 columns,
            // row 2 and column 3 are at 3 * 10 + 4 = 34. Without a grid the colour stays 0.
            const int64_t bordered = (row + 1) * blocks.frameGridCols + col + 1;
            if (colours.brightUGrid) slot.colour[0][to] = colours.brightUGrid[bordered];
            if (colours.brightVGrid) slot.colour[1][to] = colours.brightVGrid[bordered];
        }
}

// Just a count of 3 reads pixels; with any other the frame pointers may be anything.
void weighCells(int frameCount, const CellLevels& levels, CellGrid grid, const BlockFrames& frames,
                BlockSlot& slot) {
    if (frameCount == 3) {
        weighAll(CellRules{levels}, grid, frames, slot, kCompareBoth);
    } else {
        weighTwo({levels}, grid, frames.darkestBy, slot);
    }
}

}  // namespace tov

using namespace tov;

namespace {

BlockSlot& slotOf(KmeExpContext& c, int which) { return c.align.slots[which ? 1 : 0]; }

/// Many of a block's cells are bright, or all of them.
bool hasHighlights(const AlignState& align, const BlockSlot& slot, int64_t block) {
    constexpr int kMany = 60;
    const int from = align.tone.highlightStart;
    const auto& luma = slot.luma[kReference];
    // Cells outside the picture were zeroed by openBlock and so don't count as bright. A block
    // number outside blockLeast leaves the decision to this count.
    const auto bright = std::count_if(luma.begin(), luma.end(), [=](int16_t l) { return l > from; });
    return bright > kMany ||
           (block >= 0 && block < align.blockLeast.size() && align.blockLeast[block] > from);
}

}  // namespace

int32_t KME_CalNormalBlockLum(KmeExpContext* context, int32_t cellsX, int32_t cellsY, int32_t blockX,
                              int32_t blockY, uint32_t* brightFlag, int32_t which) {
    if (!context || !context->blocks.blockGrids || !CellGrid{cellsX, cellsY}.fits() || blockX < 0 ||
        blockY < 0)
        return TOV_INVALID;
    BlockSlot& slot = slotOf(*context, which);
    openBlock({context->blocks, context->exposures, context->corrections}, {cellsX, cellsY}, blockX, blockY,
              slot);
    // The local grid has a bordering block on each side, which the numbering of blocks leaves out.
    const int64_t block = int64_t{blockY} * (context->shifts.localGridCols - 2) + blockX;
    if (brightFlag) *brightFlag = hasHighlights(context->align, slot, block);
    return TOV_OK;
}

int32_t KME_CalAverageVariance(const int16_t* cellLum, int32_t cellsX, int32_t cellsY, const uint8_t* image,
                               int32_t width, int32_t height, int32_t pitch, int32_t, int32_t, int32_t,
                               uint8_t* flags) {
    constexpr int kBright = 128, kVeryBright = 192;
    if (cellsX < 1 || cellsY < 1) return TOV_INVALID;
    const int w = width / cellsX, h = height / cellsY;
    for (int i = 0; i < cellsX * cellsY; ++i) {
        // Cells with a mean of 128 or less are never flagged. For others the mean of just those
        // samples that exceed the cell's own mean has to be above 192, so a small bright spot is
        // enough.
        if (cellLum[i] <= kBright) {
            flags[i] = 0;
            continue;
        }
        int64_t count = 0, sum = 0;
        for (int y = 0; y <= h - 2; y += 2)
            for (int x = 0; x < w; x += 2) {
                const int v = image[ptrdiff_t{i / cellsX * h + y} * pitch + i % cellsX * w + x];
                count += v > cellLum[i];
                sum += v > cellLum[i] ? v : 0;
            }
        // If no sample exceeds the cell's mean, the flag keeps the value the caller put there.
        if (count) flags[i] = sum / count > kVeryBright;
    }
    return TOV_OK;
}

int32_t KME_CalDifference_low(const uint8_t* ref, int32_t, int32_t pitch, int32_t rows, int32_t cellX,
                              int32_t startRow, int32_t cellWidth, const uint8_t* other, const uint8_t* table,
                              int32_t, int32_t, int32_t dx, int32_t dy, uint32_t* count, uint32_t* sum,
                              uint32_t* big, int32_t, int32_t, uint32_t* refSaturated) {
    // The last column is as good as unlimited; half of INT32_MAX leaves room for the subtraction
    // of a negative start in compareCell. `rows` is the last row to read, not their number.
    const Difference d =
        compareCell(kDarkMeasure, ref, other, pitch, {cellX * cellWidth, startRow, cellWidth, rows}, table,
                    {dx, dy}, INT32_MAX / 2);
    *count = d.count;
    *sum = d.sum;
    *big = d.big;
    if (refSaturated) *refSaturated = d.clipped;
    return TOV_OK;
}

int32_t KME_CalDifference_over_Old(const uint8_t* ref, int32_t limitX, int32_t pitch, int32_t rows,
                                   int32_t cellX, int32_t startRow, int32_t cellWidth, const uint8_t* other,
                                   const uint8_t* table, int32_t dx, int32_t dy, uint32_t* count,
                                   uint32_t* sum, uint32_t* otherSaturated, uint32_t* big) {
    // Unlike KME_CalDifference_low this one limits the columns, and the saturated samples it
    // reports are those of the other frame.
    const Difference d = compareCell(kBrightMeasure, ref, other, pitch,
                                     {cellX * cellWidth, startRow, cellWidth, rows}, table, {dx, dy}, limitX);
    *count = d.count;
    *sum = d.sum;
    *otherSaturated = d.clipped;
    *big = d.big;
    return TOV_OK;
}

int32_t KME_CalDifference_For_3_Old(KmeExpContext* context, int32_t cellsX, int32_t cellsY,
                                    const uint8_t* ref, const uint8_t* second, const uint8_t* third, int32_t,
                                    int32_t, int32_t, int32_t width, int32_t height, int32_t pitch,
                                    int32_t dx2, int32_t dy2, int32_t dx3, int32_t dy3, int32_t which) {
    const CellGrid grid{cellsX, cellsY};
    if (!context || !ref || !second || !grid.fits()) return TOV_INVALID;
    // `third` may be null, as weighAll then skips that comparison; the other two frames are
    // required.
    weighAll(CellRules{CellLevels::of(context->align)}, grid,
             {ref, second, third, width, height, pitch, {dx2, dy2}, {dx3, dy3}}, slotOf(*context, which),
             kCompareBoth);
    return TOV_OK;
}

int32_t KME_CalDifference_For_3_fast(KmeExpContext* context, int32_t cellsX, int32_t cellsY,
                                     const uint8_t* ref, const uint8_t* second, const uint8_t* third, int32_t,
                                     int32_t, int32_t, int32_t width, int32_t height, int32_t pitch,
                                     int32_t dx2, int32_t dy2, int32_t dx3, int32_t dy3, int32_t which) {
    const CellGrid grid{cellsX, cellsY};
    if (!context || !ref || !second || !grid.fits()) return TOV_INVALID;
    const QuickRules rules{{CellLevels::of(context->align)}};
    weighAll(rules, grid, {ref, second, third, width, height, pitch, {dx2, dy2}, {dx3, dy3}},
             slotOf(*context, which), [&](int luma) {
                 // One frame is compared per cell. The choice has to agree with QuickRules::weigh,
                 // or that would judge a difference that was never measured.
                 const bool dark = rules.comparesDark(luma);
                 return Compared{dark, !dark};
             });
    return TOV_OK;
}

int32_t KME_CalDifference_For_2(KmeExpContext* context, int32_t cellsX, int32_t cellsY, const uint8_t*,
                                const uint8_t*, int32_t, int32_t, int32_t, int32_t dx, int32_t dy,
                                int32_t which) {
    const CellGrid grid{cellsX, cellsY};
    if (!context || !grid.fits()) return TOV_INVALID;
    // Writes the reference's and the darkest frame's weights from the levels already in the slot,
    // so KME_CalNormalBlockLum has to come first with the same `which`.
    weighTwo({CellLevels::of(context->align)}, grid, {dx, dy}, slotOf(*context, which));
    return TOV_OK;
}

int32_t KME_CalDifference(KmeExpContext* context, int32_t cellsX, int32_t cellsY, const uint8_t* ref,
                          const uint8_t* second, const uint8_t* third, int32_t, int32_t, int32_t,
                          int32_t width, int32_t height, int32_t pitch, int32_t dx2, int32_t dy2, int32_t dx3,
                          int32_t dy3, int32_t which) {
    const CellGrid grid{cellsX, cellsY};
    if (!context || !grid.fits()) return TOV_INVALID;
    // The number of frames in the context decides, not whether `third` is given.
    weighCells(context->frames.frameCount, CellLevels::of(context->align), grid,
               {ref, second, third, width, height, pitch, {dx2, dy2}, {dx3, dy3}}, slotOf(*context, which));
    return TOV_OK;
}
