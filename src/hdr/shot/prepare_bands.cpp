// Everything that the merging bands read: corrections between exposures, how far each frame has moved around
// every place, linear light of all levels, fusion grids with a border, and lines of their own.
#include <algorithm>

#include "base/numeric.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/shot/context.h"
#include "hdr/shot/steps.h"
#include "imgproc/image/layout.h"
#include "imgproc/parallel/bands.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

constexpr int kRoom = 64;  ///< spare columns of a line

// ---- corrections between exposures ----

/// From a linear level to the 8-bit one that shows it, less the level itself.
struct LevelChange {
    // Holds 256 entries per frame in the order of `levelsOf`. The operator reads the first 256,
    // the darkest frame's; mode 0 of `changeLuma` also reads the reference's from 512 on.
    const uint16_t* table;
    const uint8_t* lut;

    // The level is clamped for the lookup only; the subtraction takes it as it came.
    int operator()(int level) const { return shown(table[clampTo(level, 0, 255)]) - level; }
    int shown(int light) const { return lut[clampTo(light, 0, 4095)]; }
};

// On entry `delta` holds levels, on return the changes to them, written in place; running it twice
// would take changes for levels. `ref` is read in mode 0 only, and modes other than 0, 1 and 2
// leave the values alone.
void changeLuma(int16_t* delta, const int16_t* ref, int64_t cells, const LevelChange& change, int mode) {
    constexpr int kDark = 32;
    // The limits come from levels 1 to 32. `most` starts at 0 and so is never negative, while
    // `least` may be. Since `least` never exceeds any change that `most` has seen, the clamp in
    // mode 1 has its limits in order.
    int most = 0, least = change(kDark);
    for (int i = 1; i < kDark; ++i) {
        most = std::max(most, change(i));
        least = std::min(least, change(i));
    }
    for (int64_t i = 0; i < cells; ++i) {
        const int v = delta[i];
        // In mode 0 a reference level shown as 120 over a level of 90 gives 30; over 130 it gives
        // -10, which is raised to `least` if that is higher.
        int to = v;
        if (mode == 0)
            to = std::max(change.shown(change.table[512 + clampTo<int>(ref[i], 0, 255)]) - v, least);
        if (mode == 1) to = clampTo(change(v), least, most);
        // Levels below 32 all take the change of level 32, which is also the lowest change for the
        // levels above.
        if (mode == 2) to = v < kDark ? change(kDark) : std::max(change(v), change(kDark));
        delta[i] = static_cast<int16_t>(to);
    }
}

// Three steps in a fixed order: levels become changes, lone blocks are taken out, and the rest is
// blurred. Blurring earlier would spread the lone blocks into their neighbours before they could
// be recognised.
Status prepareDelta(QcvParallelPool* pool, const ShotBlocks& blocks, const LevelChange& change,
                    ShotCorrections& corrections) {
    const int cols = blocks.frameGridCols, rows = blocks.frameGridRows;
    const Plane<int16_t> delta = corrections.lumaDeltaGrid.plane(cols, rows);
    changeLuma(delta.data, corrections.lumaDeltaRefGrid.data(), blocks.gridCells(), change, 0);
    // The search for lone blocks needs a second buffer, since it must compare with neighbours that
    // haven't been replaced yet.
    const auto cleaned = Buf<int16_t>::alloc(blocks.gridCells());
    if (!cleaned) return Status::noMemory;
    KME_RemoveLumChangeIsolateBlock(delta.data, cleaned.data(), cols, rows);
    std::copy(cleaned.begin(), cleaned.end(), delta.data);
    return KME_BoxBlur_Int16(pool, delta, 1);
}

/// Marks bright blocks of the reference that the brightest frame doesn't show, or that have no correction.
Status markBright(QcvParallelPool* pool, Plane<const int16_t> luminance, const Buf<int16_t>& brightest,
                  ShotCorrections& corrections) {
    constexpr int kBright = 192, kFaint = 16;
    const int64_t cells = int64_t{luminance.width} * luminance.height;
    auto mask = Buf<int16_t>::zeroed(cells);
    if (!mask) return Status::noMemory;
    // Cells past the end of a grid read as 0. A grid that is too short thus counts as no weight or
    // no correction, and the bright blocks there are marked.
    const auto value = [](const Buf<int16_t>& grid, int64_t i) { return i < grid.size() ? grid[i] : 0; };
    // A luminance of 200 with a weight of 50 and a correction of 10 is marked, because 10 is below
    // 16; a luminance of 192 never is.
    for (int64_t i = 0; i < cells; ++i)
        mask[i] = luminance.data[i] > kBright &&
                          (value(brightest, i) == 0 || value(corrections.lumaDeltaGrid, i) < kFaint)
                      ? 255
                      : 0;
    TOV_TRY(KME_BoxBlur_Int16(pool, mask.plane(luminance.width, luminance.height), 1));
    // Whatever the blur has reached becomes a full mark again, even a 28, so marked areas grow by
    // the reach of the blur.
    for (int16_t& v : mask) v = v ? 255 : 0;
    corrections.brightWeightGrid = std::move(mask);
    return Status::ok;
}

// ---- movement ----

/// The local offsets become absolute, in the units of the merge, and get their growth from node to node.
Status prepareOffsets(const std::array<HdrShift, 3>& offsets, ShotShifts& shifts) {
    // The grids are changed in place, so this may run only once for each set of offsets: a second
    // run would add the global shift and scale again.
    const int cols = shifts.localGridCols, rows = shifts.localGridRows;
    for (HdrRole role : {kReference, kDarkest, kBrightest}) {
        Buf<int32_t>* const grids[] = {&shifts.localDxGrids[role], &shifts.localDyGrids[role]};
        const int32_t global[] = {offsets[role].dx, offsets[role].dy};
        // A role that lacks either grid is skipped, and its growth grids stay as they were.
        if (!*grids[0] || !*grids[1]) continue;
        for (size_t axis = 0; axis < 2; ++axis) {
            const Buf<int32_t>& grid = *grids[axis];
            // Zeroed because the last node of a row has no next one, so its growth is never
            // written and stays 0.
            auto growth = Buf<int32_t>::zeroed(grid.size());
            if (!growth) return Status::noMemory;
            for (int32_t& v : grid) v += global[axis];
            for (int y = 0; y < rows; ++y)
                for (int64_t i = int64_t{y} * cols; i + 1 < int64_t{y + 1} * cols; ++i)
                    growth[i] = grid[i + 1] - grid[i];
            // Scaled only after the growth has been taken, which therefore stays in unscaled
            // units. Nodes 3 and 5 with a global 10 and a shift of 4 become 208 and 240, with a
            // growth of 2. The product also suits negative offsets.
            for (int32_t& v : grid) v *= 1 << shifts.blendConstants[3];
            shifts.offsetDiffGrids[axis][role] = std::move(growth);
        }
    }
    return Status::ok;
}

// ---- tables ----

/// The light of all levels, in that of the reference: of the darkest frame, the brightest and the reference.
using FrameLevels = std::array<uint16_t, 768>;

// `light` turns a level into an index of the frame's own table. Level 100 of the brightest frame
// lands at 356, that of the reference at 612. Other code here depends on this order of the blocks.
FrameLevels levelsOf(const ShotExposures& exposures, const uint16_t* light) {
    const HdrRole order[] = {kDarkest, kBrightest, kReference};
    FrameLevels levels;
    for (size_t k = 0; k < 3; ++k)
        for (size_t i = 0; i < 256; ++i)
            levels[256 * k + i] =
                exposures.frameTables[static_cast<size_t>(exposures.frameOf(order[k]))][light[i]];
    return levels;
}

// A negative `by` shifts to the right: 1000 becomes 4000 with 2 and 250 with -2. The shift is done
// in int, and the result is then cut to 16 bits.
void shiftLevels(uint16_t* first, int by) {
    for (int i = 0; i < 256; ++i)
        first[i] = static_cast<uint16_t>(by >= 0 ? first[i] << by : first[i] >> -by);
}

// Fills what follows the 768 levels: merge weights up to 1023, then 256 reciprocals for each
// frame, so three frames end at 1791. Indices above 1023 repeat the last reciprocal, and the
// host's table needs 1024 entries.
void fillWeights(const KmeExpSettings& host, int frameCount, uint16_t* t) {
    std::copy_n(host.mergeWeightTable, 256, t + 768);
    for (int i = 0; i < 256 * frameCount; ++i)
        t[1024 + i] = static_cast<uint16_t>(host.weightRecipTable[std::min(i, 1023)]);
}

Status prepareTables(const KmeExpSettings& host, const FrameLevels& levels, int frameCount, bool blends,
                     ShotMatching& matching) {
    auto linear = Buf<uint16_t>::zeroed(ShotMatching::kMergeTableSize),
         toned = Buf<uint16_t>::zeroed(ShotMatching::kMergeTableSize);
    if (!linear || !toned) return Status::noMemory;
    std::copy(levels.begin(), levels.end(), linear.begin());
    // Only the darkest frame's 256 levels are shifted here. The brightest's stay as they are, and
    // the reference's follow with a shift of their own when there are three frames.
    shiftLevels(linear.data(), matching.mergeShift);
    if (frameCount == 3) shiftLevels(linear.data() + 512, matching.mergeShift - matching.mergeShiftA);
    fillWeights(host, frameCount, linear.data());
    if (blends) {
        // The first 256 entries stay 0. The third block holds one value throughout, the weight of
        // level 255. Without blending the whole table stays 0.
        for (int i = 0; i < 256; ++i) {
            toned[256 + i] = static_cast<uint16_t>(4 * host.lumWeightTable[i]);
            toned[512 + i] = static_cast<uint16_t>(4 * host.lumWeightTable[255]);
        }
        fillWeights(host, frameCount, toned.data());
    }
    // Both tables are replaced together once nothing can fail any more.
    matching.mergeTable = std::move(linear);
    matching.mergeTableTone = std::move(toned);
    return Status::ok;
}

// ---- lines ----

Status openBand(const HdrRect& mergeRect, int width, HdrBandBuffers& band) {
    // Counts columns from the left edge of the image, not of the rectangle, so columns up to the
    // right end of `mergeRect` can serve as indices, with room to spare.
    const int64_t line = int64_t{mergeRect.left} + mergeRect.width + kRoom;
    for (Buf<uint32_t>& runs : band.runs) {
        runs = Buf<uint32_t>::zeroed(line / 8 + 4);  // weights change at every eighth column at most
        if (!runs) return Status::noMemory;
    }
    band.gainLines = Buf<uint16_t>::zeroed(4 * (int64_t{width} + kRoom));
    band.group = Buf<uint16_t>::alloc(16 * (int64_t{width} + kRoom));
    for (Buf<int16_t>* b : {&band.w0, &band.w1, &band.w2, &band.b})
        if (!(*b = Buf<int16_t>::alloc(line))) return Status::noMemory;
    band.spareChroma = Buf<uint16_t>::alloc(int64_t{width} + kRoom);
    return band.gainLines && band.group && band.spareChroma ? Status::ok : Status::noMemory;
}

/// Luma, first and second chroma, for 128 rows.
Status openRings(const __tag_PXFR_OFFSCREEN& out, std::array<Buf<uint16_t>, 3>& rings) {
    const Layout* const layout = layoutOf(out.format);
    // An unknown format has no layout, and its pitches are then used as they are.
    const __tag_PXFR_OFFSCREEN rows = layout ? withPitches(out, *layout) : out;
    for (size_t p = 0; p < 3; ++p) {
        // A plane without a pitch still gets a small ring, 128 lines of 64, so the check below
        // fails only when memory runs out.
        const int64_t pitch = std::max(rows.pitches[p], 0) + kRoom;
        rings[p] = Buf<uint16_t>::zeroed(128 * pitch);
        if (!rings[p]) return Status::noMemory;
    }
    return Status::ok;
}

/// With `split`, odd rows lie in an image of their own.
void setResultRows(const __tag_PXFR_OFFSCREEN* frames, bool split, int reference, ShotMerged& merged) {
    // Only pointers into the caller's images are kept, so those must outlive the merge. The second
    // image is read for rows only with `split`, but the entry at `reference` must always exist.
    const auto rows = [](const __tag_PXFR_OFFSCREEN& f, int p) {
        return reinterpret_cast<uint16_t*>(f.planes[p]);
    };
    merged.mergedEvenRows = rows(frames[0], 0);
    merged.mergedEvenChroma = {rows(frames[0], 1), rows(frames[0], 2)};
    merged.mergedOddRows = split ? rows(frames[1], 0) : nullptr;
    merged.mergedOddChroma = {split ? rows(frames[1], 1) : nullptr, split ? rows(frames[1], 2) : nullptr};
    for (size_t p = 0; p < 3; ++p) merged.refOutputPlanes[p] = frames[reference].planes[p];
}

// Names what `preBlend` reads without a further check. The searched grids aren't among them, as
// they may be missing.
bool areReady(const KmeExpSettings& host, const ShotCorrections& corrections, const ShotBlockWeights& cells) {
    return host.weightRecipTable && host.mergeWeightTable && host.lumWeightTable &&
           corrections.lumaDeltaGrid && corrections.lumaDeltaRefGrid && corrections.brightLumaGrid &&
           cells.weightGrids[0] && cells.weightGrids[1] && cells.weightGrids[2];
}

// The steps depend on each other: the offsets and tables use the context as the host left it,
// `markBright` needs the finished corrections, and the weights are replaced only after it has read
// the old ones.
Status preBlend(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* toneFrames, int toneOption, int width) {
    ShotCorrections& corrections = c.corrections;
    if (!areReady(c, corrections, c.cells) || !toneFrames) return Status::noMemory;
    TOV_TRY(openBand(c.extent.mergeRect, width, c.merged.bands[0]));
    TOV_TRY(prepareOffsets(c.alignment.alignOffsets, c.shifts));

    const int cols = c.blocks.frameGridCols, rows = c.blocks.frameGridRows;
    // Here the reference's blocks have a border on every road; of two frames the tables need the room.
    const auto luminance = Buf<int16_t>::alloc(c.blocks.gridCells());
    if (!luminance) return Status::noMemory;
    // The copy has to be taken before the grid is cleared for two frames, since `markBright` still
    // needs the luminance.
    std::copy_n(corrections.lumaDeltaRefGrid.data(), c.blocks.gridCells(), luminance.data());
    if (c.frames.frameCount == 3) {
        TOV_TRY(KME_BoxBlur_Int16(c.pool, corrections.brightLumaGrid.plane(cols, rows), 1));
    } else {
        // With two frames each cell then takes the reference's level 0 as its target in
        // `changeLuma`.
        std::fill(corrections.lumaDeltaRefGrid.begin(), corrections.lumaDeltaRefGrid.end(), int16_t{0});
    }
    const FrameLevels levels = levelsOf(c.exposures, c.lumWeightTable);
    // The corrections use the levels without the merge shift; `prepareTables` shifts its own copy.
    TOV_TRY(prepareDelta(c.pool, c.blocks, {levels.data(), c.gammaTable8}, corrections));
    TOV_TRY(prepareTables(c, levels, c.frames.frameCount, c.fusion.blendMode != 0, c.matching));
    if (c.matchSwitch) {
        TOV_TRY(
            markBright(c.pool, luminance.plane(cols, rows), c.cells.weightGrids[kBrightest], corrections));
    } else if (!corrections.brightWeightGrid) {
        // Without matching an existing grid is kept, and only a missing one is replaced by an
        // empty one.
        corrections.brightWeightGrid = Buf<int16_t>::zeroed(c.blocks.gridCells());
        if (!corrections.brightWeightGrid) return Status::noMemory;
    }
    for (size_t r = 0; r < 3; ++r) {
        const Buf<int16_t>&searched = c.cells.deghostGrids[r], &weights = c.cells.weightGrids[r];
        // Searched weights replace the earlier ones, so the weight grid must be at least as long
        // as the searched one.
        if (searched) std::copy(searched.begin(), searched.end(), weights.begin());
        // Negative ones are marks, which a host leaves there that doesn't settle them.
        for (int16_t& w : weights) w = std::max<int16_t>(w, 0);
    }
    setResultRows(toneFrames, toneOption == 2, c.exposures.evMiddleIndex, c.merged);
    // Counted in pixels; `mergedRow` doubles it for packed layouts.
    c.merged.mergedLumaPitch = width;
    return Status::ok;
}

// ---- fusion grids ----

/// Gives a grid the border that reading between its cells needs. Its buffer has room for that.
template <class T>
Status extend(const Buf<T>& grid, int width, int height) {
    // One more cell on each side: 10 by 8 cells need a buffer of 12 by 10, or 120.
    const int64_t cells = (int64_t{width} + 2) * (int64_t{height} + 2);
    // The bordered grid is written over the plain one, so the cells are read from a copy. Running
    // this twice on a grid would take the bordered cells for plain ones.
    const auto inner = Buf<T>::alloc(int64_t{width} * height);
    if (!inner || grid.size() < cells) return Status::noMemory;
    std::copy_n(grid.data(), inner.size(), inner.data());
    // The size of a cell picks the routine, so the grids may hold only 16-bit or 32-bit values.
    if constexpr (sizeof(T) == 2) {
        KME_ExtendSize_Int16(inner.data(), grid.data(), width, height);
    } else {
        KME_ExtendSize_Int32(inner.data(), grid.data(), width, height);
    }
    return Status::ok;
}

Status extendGrids(ShotFusion& fusion) {
    const int width = fusion.gridWidth, height = fusion.gridHeight;
    for (const Buf<int16_t>& grid : fusion.fusionGrids) TOV_TRY(extend(grid, width, height));
    // The guide grids are optional, while a missing fusion grid makes the whole step fail.
    if (fusion.guideSlope) TOV_TRY(extend(fusion.guideSlope, width, height));
    return fusion.guideOffset ? extend(fusion.guideOffset, width, height) : Status::ok;
}

Status openBlendLines(int pitch, ShotMerged& merged) {
    constexpr int kLines = 12;  // ten narrow lines and a wide one
    for (HdrBandBuffers& band : merged.bands) {
        // Each band gets lines of its own, so bands don't overwrite each other's. The wide line
        // counts as two narrow ones, which makes 12.
        band.blendLines = Buf<int16_t>::zeroed(int64_t{kLines} * pitch);
        if (!band.blendLines) return Status::noMemory;
    }
    return Status::ok;
}

/// Draws the fusion grids over the full frames.
void drawGrids(QcvParallelPool* pool, const ShotFrames& frames, const ShotExposures& exposures,
               const ShotFusion& fusion) {
    const int width = frames.frameWidth;
    const auto shift = [&](HdrRole role, int x, int y) {
        const Plane<const int16_t> grid = frames.reducedSize().plane(fusion.fusionGrids[role]);
        // A cell covers 8 pixels and its value belongs to its middle. Pixel 4 takes cell 0 alone,
        // and pixel 8 takes half of cell 0 and half of cell 1. Pixel 0 would reach cell -1, which
        // the clamp turns into cell 0.
        const int gx = x + 4, gy = y + 4, fx = gx & 7, fy = gy & 7;
        const auto at = [&](int i, int j) {
            return grid.row(std::clamp(j, 0, grid.height - 1))[std::clamp(i, 0, grid.width - 1)];
        };
        const int i = (gx >> 3) - 1, j = (gy >> 3) - 1;
        // The four weights add up to 64, which the shift by 6 takes out again. Cells that all hold
        // 266 give a shift of 10.
        return ((((8 - fx) * at(i, j) + fx * at(i + 1, j)) * (8 - fy) +
                 ((8 - fx) * at(i, j + 1) + fx * at(i + 1, j + 1)) * fy) >>
                6) -
               256;
    };
    forEachRow(pool, frames.frameHeight, [&](int y) {
        for (HdrRole role : {kReference, kDarkest, kBrightest}) {
            const __tag_PXFR_OFFSCREEN& frame = frames.inputFrames[exposures.frameOf(role)];
            uint8_t* const row = frame.planes[0] + int64_t{y} * frame.pitches[0];
            // Four pixels share the shift computed at the first of them; the last group may be
            // shorter.
            for (int x = 0; x < width; x += 4) {
                // Kept aside because the inner loop changes this pixel.
                const int first = row[x];
                int d = shift(role, x, y);
                // The shift fades out towards white in the darkest frame: at 240 a shift of 32
                // becomes 15, at 255 nothing is left.
                if (role == kDarkest && first >= 224) d = (255 - first) * d >> 5;
                // In the brightest frame it fades towards black instead: at 32 half of it is left.
                if (role == kBrightest && first < 64) d = d * first >> 6;
                for (int i = x; i < std::min(x + 4, width); ++i) row[i] = clampU8(row[i] + d);
            }
        }
    });
}

}  // namespace

Status prepareBands(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* out, int toneOption) {
    const int width = c.frames.inputFrames[0].width;
    TOV_TRY(preBlend(c, out, toneOption, width));
    // Starts at 1 because `preBlend` has already opened the first band.
    for (size_t band = 1; band < c.merged.bands.size(); ++band)
        TOV_TRY(openBand(c.extent.mergeRect, width, c.merged.bands[band]));
    return Status::ok;
}

Status prepareHalves(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* out, int toneOption, int width,
                     KmeProgressCallback callback, void* userData) {
    TOV_TRY(preBlend(c, out, toneOption, width));
    // A callback that returns 6 ends the work here; what `preBlend` has stored stays in the
    // context.
    if (callback && callback(c.outcome.progress += 2, 0, userData) == 6) return Status::overTime;
    TOV_TRY(openBand(c.extent.mergeRect, width, c.merged.bands[1]));
    // Both halves need rings of their own, and the rows at the seam get a third set.
    for (size_t band : {0u, 1u}) TOV_TRY(openRings(out[0], c.merged.bands[band].rings));
    return openRings(out[0], c.merged.seamRows);
}

Status prepareBlend(KmeExpContext& c) {
    TOV_TRY(extendGrids(c.fusion));
    // `openBlendLines` sizes its buffers by this pitch, so it is set first and has to stay
    // unchanged while they are in use.
    c.fusion.blendPitch = c.frames.inputFrames->width + kRoom;
    return openBlendLines(c.fusion.blendPitch, c.merged);
}

}  // namespace tov

using namespace tov;

int32_t KME_PrepareBlend(PlatMemHandle, KmeExpContext* context) {
    if (!context || !context->frames.inputFrames) return TOV_NO_MEMORY;
    const WorkMemory callers(context->memory);
    return code(prepareBlend(*context));
}
// Writes the shifts straight into the luma of the input frames, so each call adds them again.
int32_t KME_Test_Blend(KmeExpContext* context) {
    if (!context || !context->frames.inputFrames || !context->fusion.fusionGrids[2]) return TOV_NO_MEMORY;
    drawGrids(context->pool, context->frames, context->exposures, context->fusion);
    return TOV_OK;
}

int32_t KME_BlendingImageYUYVPreStage(PlatMemHandle, KmeExpContext* context, const uint8_t* const*,
                                      int32_t frameCount, const __tag_PXFR_OFFSCREEN* toneFrames,
                                      int32_t toneOption, int32_t width, int32_t, const void*, int32_t,
                                      const void*) {
    if (!context) return TOV_NO_MEMORY;
    const WorkMemory callers(context->memory);
    // Stored first, since `preBlend` chooses its tables and grids by the number of frames.
    context->frames.frameCount = frameCount;
    return code(preBlend(*context, toneFrames, toneOption, width));
}

// Takes the number of frames from the context, unlike the dual variant, which stores the one it is
// given.
int32_t KME_BlendingImageYUYV422Interleave_Stage1(PlatMemHandle, KmeExpContext* context,
                                                  const __tag_PXFR_OFFSCREEN* toneFrames, int32_t toneOption,
                                                  const void*, int32_t, const void*) {
    if (!context || !context->frames.inputFrames) return TOV_NO_MEMORY;
    const WorkMemory callers(context->memory);
    return code(prepareBands(*context, toneFrames, toneOption));
}

int32_t KME_BlendingImageYUYV422Interleave_dual_Stage1(PlatMemHandle, KmeExpContext* context,
                                                       const uint8_t* const*, int32_t frameCount,
                                                       const __tag_PXFR_OFFSCREEN* toneFrames,
                                                       int32_t toneOption, int32_t width, int32_t,
                                                       const void*, int32_t, const void*,
                                                       KmeProgressCallback callback, void* userData) {
    if (!context) return TOV_NO_MEMORY;
    const WorkMemory callers(context->memory);
    context->frames.frameCount = frameCount;
    return code(prepareHalves(*context, toneFrames, toneOption, width, callback, userData));
}

int32_t KME_BlendingImage_UVRegion(PlatMemHandle, KmeExpContext* context, int32_t, int32_t,
                                   const int16_t* luminance, int32_t, int32_t, int32_t width,
                                   int32_t height) {
    if (!context || !luminance) return TOV_NO_MEMORY;
    const WorkMemory callers(context->memory);
    // The rows must be packed: the pitch is in bytes, two for each cell.
    const Plane<const int16_t> plane = {luminance, width, height, ptrdiff_t{2} * width};
    return code(
        markBright(context->pool, plane, context->cells.weightGrids[kBrightest], context->corrections));
}

// The table needs 768 entries in mode 0 and 256 in the others; `lut` needs 4096.
int32_t KME_LumChange(int16_t* delta, const int16_t* ref, int32_t width, int32_t height,
                      const uint16_t* table, const uint8_t* lut, int32_t mode) {
    changeLuma(delta, ref, int64_t{width} * height, {table, lut}, mode);
    return TOV_OK;
}

int32_t KME_RemoveLumChangeIsolateBlock(const int16_t* src, int16_t* dst, int32_t cols, int32_t rows) {
    // Copied first, so that cells on the edge and cells that don't qualify pass through unchanged.
    // The two grids may not overlap.
    std::copy_n(src, int64_t{cols} * rows, dst);
    for (int y = 1; y + 1 < rows; ++y)
        for (int x = 1; x + 1 < cols; ++x) {
            const int64_t i = int64_t{y} * cols + x;
            const int around[] = {src[i - 1], src[i - cols], src[i + 1], src[i + cols]};
            // A lone block is one of at least 21 with two or more of its four direct neighbours
            // below 10.
            if (src[i] < 21 || std::count_if(around, around + 4, [](int v) { return v < 10; }) < 2) continue;
            // The result is never above -10: a lowest neighbour of 3 gives -10, one of -15 gives
            // -15.
            dst[i] = static_cast<int16_t>(std::min(*std::min_element(around, around + 4), -10));
        }
    return TOV_OK;
}

int32_t KME_CreateDownImagePoint(int32_t, const uint8_t* src, int32_t, int32_t, int32_t srcPitch, int32_t,
                                 int32_t, uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch,
                                 int32_t, int32_t mode) {
    struct Way {
        int step, offset, bytes;
    };
    // Steps and offsets in bytes for modes 1 to 4. Each mode takes every second pixel: of one
    // byte, the middle byte of three, all three bytes, or the first byte of two.
    constexpr Way ways[] = {{2, 0, 1}, {6, 1, 1}, {6, 0, 3}, {4, 0, 1}};
    // Other modes leave the target untouched and still count as success.
    if (mode < 1 || mode > 4) return TOV_OK;
    const Way way = ways[mode - 1];
    // Points are copied without averaging, from every second row: in mode 2 the target's column 5
    // comes from byte 31 of the source row. The source must therefore reach about twice as far as
    // the target in both directions.
    for (int y = 0; y < dstHeight; ++y)
        for (int x = 0; x < dstWidth; ++x)
            std::copy_n(src + int64_t{2 * y} * srcPitch + int64_t{way.step} * x + way.offset, way.bytes,
                        dst + int64_t{y} * dstPitch + int64_t{way.bytes} * x);
    return TOV_OK;
}
