// Everything that the merging bands read: tone tables, how far each frame has moved around every place,
// linear light of all levels, and lines of their own.
#include <algorithm>
#include <cstdlib>

#include "base/numeric.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/many/context.h"
#include "hdr/many/tone_tables.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

constexpr int kRoom = 64;  ///< spare columns of a line

// ---- corrections between exposures ----

/// From a linear level to the 8-bit one that shows it, less the level itself.
struct LevelChange {
    const uint16_t* table;
    const uint8_t* lut;

    // Only the lookup is clamped. The level subtracted is the one passed in, so -5 gives
    // `shown(table[0]) + 5`.
    int operator()(int level) const { return shown(table[clampTo(level, 0, 255)]) - level; }
    int shown(int light) const { return lut[clampTo(light, 0, 4095)]; }
};

// Rewrites `delta` in place, from levels to corrections. Mode 0 compares with the reference's
// level and reads `table` up to entry 767; modes 1 and 2 use the first 256 entries alone. Another
// mode leaves the values as they are.
void changeLuma(int16_t* delta, const int16_t* ref, int64_t cells, const LevelChange& change, int mode) {
    constexpr int kDark = 32;
    // After the loop `least` is the smallest change among levels 1 to 32, and `most` the largest
    // among 1 to 31 but never below zero.
    int most = 0, least = change(kDark);
    for (int i = 1; i < kDark; ++i) {
        most = std::max(most, change(i));
        least = std::min(least, change(i));
    }
    for (int64_t i = 0; i < cells; ++i) {
        const int v = delta[i];
        int to = v;
        // The reference's part of the table starts at 512. If its level shows as 90 and the cell
        // holds 70, the correction is 20; a strongly negative one stops at `least`.
        if (mode == 0)
            to = std::max(change.shown(change.table[512 + clampTo<int>(ref[i], 0, 255)]) - v, least);
        if (mode == 1) to = clampTo(change(v), least, most);
        // Levels under 32 all get the change of level 32, which is also the floor for the brighter
        // ones, so the correction has no step at 32.
        if (mode == 2) to = v < kDark ? change(kDark) : std::max(change(v), change(kDark));
        delta[i] = static_cast<int16_t>(to);
    }
}

// Expects the table before `shiftLevels` has run, because `gammaTable8` is looked up with light
// clamped to 0..4095 and shifted entries would give other levels.
Status prepareDelta(KmeExpContext& c, const uint16_t* table) {
    const int cols = c.blocks.frameGridCols, rows = c.blocks.frameGridRows;
    const Plane<int16_t> delta = c.corrections.lumaDeltaGrid.plane(cols, rows);
    if (c.frames.frameCount == 3) {
        TOV_TRY(KME_BoxBlur_Int16(c.pool, c.corrections.brightLumaGrid.plane(cols, rows), 1));
    } else {
        // Without a third frame the reference's grid is cleared before `changeLuma` reads it. A
        // caller who still needs its values must copy them first, as `preBlend` does.
        std::fill(c.corrections.lumaDeltaRefGrid.begin(), c.corrections.lumaDeltaRefGrid.end(), int16_t{0});
    }
    changeLuma(delta.data, c.corrections.lumaDeltaRefGrid.data(), c.blocks.gridCells(),
               {table, c.gammaTable8}, c.matching.deltaMode ? 2 : 0);
    // The filter compares each cell with unchanged neighbours, so it needs a second buffer and the
    // result is copied back.
    const auto cleaned = Buf<int16_t>::alloc(c.blocks.gridCells());
    if (!cleaned) return Status::noMemory;
    KME_RemoveLumChangeIsolateBlock(delta.data, cleaned.data(), cols, rows);
    std::copy(cleaned.begin(), cleaned.end(), delta.data);
    // Blurring comes last, since a lone outlier would otherwise spread into its neighbours before
    // it could be recognised.
    return KME_BoxBlur_Int16(c.pool, delta, 1);
}

// ---- movement ----

/// The local offsets become absolute, in the units of the merge, and get their growth from node to node.
Status prepareOffsets(KmeExpContext& c) {
    const int cols = c.shifts.localGridCols, rows = c.shifts.localGridRows;
    for (HdrRole role : {kReference, kDarkest, kBrightest}) {
        Buf<int32_t>* const grids[] = {&c.shifts.localDxGrids[role], &c.shifts.localDyGrids[role]};
        const int32_t global[] = {c.alignment.alignOffsets[role].dx, c.alignment.alignOffsets[role].dy};
        // A role without both local grids is skipped altogether, so its global offset isn't
        // applied here.
        if (!*grids[0] || !*grids[1]) continue;
        for (size_t axis = 0; axis < 2; ++axis) {
            const Buf<int32_t>& grid = *grids[axis];
            auto growth = Buf<int32_t>::zeroed(grid.size(), c.memory);
            if (!growth) return Status::noMemory;
            for (int32_t& v : grid) v += global[axis];
            // The last node of a row has no right neighbour, so its growth keeps the zero from the
            // allocation instead of reaching into the next row.
            for (int y = 0; y < rows; ++y)
                for (int64_t i = int64_t{y} * cols; i + 1 < int64_t{y + 1} * cols; ++i)
                    growth[i] = grid[i + 1] - grid[i];
            // Growth was taken before this scaling and so stays in the unscaled units. Multiplying
            // instead of shifting keeps negative offsets well defined.
            for (int32_t& v : grid) v *= 1 << c.shifts.blendConstants[3];
            c.shifts.offsetDiffGrids[axis][role] = std::move(growth);
        }
    }
    return Status::ok;
}

// ---- tables ----

void fillLevels(const KmeExpContext& c, uint16_t* t) {
    // This order fixes the layout that the other functions rely on: darkest at 0, brightest at
    // 256, reference at 512.
    const HdrRole order[] = {kDarkest, kBrightest, kReference};
    for (size_t k = 0; k < 3; ++k)
        for (size_t i = 0; i < 256; ++i)
            t[256 * k + i] =
                c.exposures.frameTables[static_cast<size_t>(c.frameOf(order[k]))][c.lumWeightTable[i]];
}

// A negative `by` shifts right. Results are cut to 16 bits, so a left shift must leave the largest
// entry below 65536.
void shiftLevels(uint16_t* first, int by) {
    for (int i = 0; i < 256; ++i)
        first[i] = static_cast<uint16_t>(by >= 0 ? first[i] << by : first[i] >> -by);
}

// Weights fill 768 to 1023 and reciprocals follow, 256 for each frame; three frames end at entry
// 1791. The table must therefore hold at least `1024 + 256 * frameCount` entries. Indices above
// 1023 repeat the last reciprocal.
void fillWeights(const KmeExpContext& c, uint16_t* t) {
    std::copy_n(c.mergeWeightTable, 256, t + 768);
    for (int i = 0; i < 256 * c.frames.frameCount; ++i)
        t[1024 + i] = static_cast<uint16_t>(c.weightRecipTable[std::min(i, 1023)]);
}

Status prepareTables(KmeExpContext& c) {
    auto linear = Buf<uint16_t>::zeroed(ShotMatching::kMergeTableSize, c.memory),
         toned = Buf<uint16_t>::zeroed(ShotMatching::kMergeTableSize, c.memory);
    if (!linear || !toned) return Status::noMemory;
    fillLevels(c, linear.data());
    // Must stand between filling and shifting: it needs all three level tables, still in their
    // unshifted range.
    TOV_TRY(prepareDelta(c, linear.data()));
    shiftLevels(linear.data(), c.matching.mergeShift);
    // The call above shifted the darkest frame's part alone. With `mergeShift` 4 and `mergeShiftA`
    // 3, darkest levels grow 16 times and the reference's twice, while the brightest stay. Without
    // a third frame the reference isn't shifted either.
    if (c.frames.frameCount == 3)
        shiftLevels(linear.data() + 512, c.matching.mergeShift - c.matching.mergeShiftA);
    fillWeights(c, linear.data());
    // In this mode the brightest part is a ramp and the reference part is flat at the ramp's last
    // value; the darkest part stays zero. Otherwise the whole table stays zero, but it is still
    // handed over.
    if (c.fusion.blendMode) {
        for (int i = 0; i < 256; ++i) {
            toned[256 + i] = static_cast<uint16_t>(4 * c.lumWeightTable[i]);
            toned[512 + i] = static_cast<uint16_t>(4 * c.lumWeightTable[255]);
        }
        fillWeights(c, toned.data());
    }
    c.matching.mergeTable = std::move(linear);
    c.matching.mergeTableTone = std::move(toned);
    return Status::ok;
}

// ---- lines ----

Status openBand(KmeExpContext& c, HdrBandBuffers& band, int width) {
    // Lines are indexed from column 0 of the picture, not from the merge rectangle, so its left
    // edge adds to the length. A left edge of 0 and a width of 4000 give 4064 entries, and 512 for
    // each of the runs.
    const int64_t line = int64_t{c.extent.mergeRect.left} + c.extent.mergeRect.width + kRoom;
    for (Buf<uint32_t>& runs : band.runs) {
        runs =
            Buf<uint32_t>::zeroed(line / 8 + 4, c.memory);  // weights change at every eighth column at most
        if (!runs) return Status::noMemory;
    }
    band.gainLines = Buf<uint16_t>::zeroed(4 * (int64_t{width} + kRoom), c.memory);
    band.group = Buf<uint16_t>::alloc(16 * (int64_t{width} + kRoom), c.memory);
    for (Buf<int16_t>* b : {&band.w0, &band.w1, &band.w2, &band.b})
        if (!(*b = Buf<int16_t>::alloc(line, c.memory))) return Status::noMemory;
    // `gainLines` and `group` are checked only here, so a failure of either still surfaces as
    // `noMemory`.
    return band.gainLines && band.group ? Status::ok : Status::noMemory;
}

/// Luma, first and second chroma, for 128 rows and a spare one.
Status openRings(KmeExpContext& c, std::array<Buf<uint16_t>, 3>& rings, const __tag_PXFR_OFFSCREEN& out) {
    for (size_t p = 0; p < 3; ++p) {
        // A negative pitch counts as zero, so each plane gets at least `kRoom` entries a row and
        // its allocation is never empty.
        const int64_t pitch = std::max(out.pitches[p], 0) + kRoom;
        rings[p] = Buf<uint16_t>::zeroed(129 * pitch, c.memory);
        if (!rings[p]) return Status::noMemory;
    }
    return Status::ok;
}

// With `toneOption` 2 the odd rows go to a second frame, so `frames` needs two entries; otherwise
// the odd pointers are null and must not be followed.
void setResultRows(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* frames, int toneOption, int width) {
    const auto rows = [](const __tag_PXFR_OFFSCREEN& f, int p) {
        return reinterpret_cast<uint16_t*>(f.planes[p]);
    };
    const bool split = toneOption == 2;
    c.merged.mergedEvenRows = rows(frames[0], 0);
    c.merged.mergedEvenChroma = {rows(frames[0], 1), rows(frames[0], 2)};
    c.merged.mergedOddRows = split ? rows(frames[1], 0) : nullptr;
    c.merged.mergedOddChroma = {split ? rows(frames[1], 1) : nullptr, split ? rows(frames[1], 2) : nullptr};
    // Indexed by the reference's place among the exposures, so `frames` must reach that index
    // whatever `toneOption` is.
    for (size_t p = 0; p < 3; ++p) c.merged.refOutputPlanes[p] = frames[c.exposures.evMiddleIndex].planes[p];
    c.merged.mergedLumaPitch = width;
}

// `preBlend` reports a missing grid or table as `noMemory`, so these must be in place before any
// of the entry points below is called.
bool isReady(const KmeExpContext& c) {
    return c.weightRecipTable && c.mergeWeightTable && c.lumWeightTable && c.corrections.lumaDeltaGrid &&
           c.corrections.lumaDeltaRefGrid && c.corrections.brightLumaGrid && c.cells.weightGrids[0] &&
           c.cells.weightGrids[1] && c.cells.weightGrids[2];
}

// Common part of the three blending entry points. It opens band 0 only; callers that merge in more
// bands open the rest. `frameCount` must be set before, as the tables depend on it. On failure it
// returns at once and leaves what was already changed, such as the shifted offsets, as it is.
Status preBlend(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* toneFrames, int toneOption, int width) {
    if (!isReady(c) || !toneFrames) return Status::noMemory;
    TOV_TRY(openBand(c, c.merged.bands[0], width));
    TOV_TRY(prepareOffsets(c));
    // Here the reference's blocks have a border on every road; of two frames the tables need the room.
    const auto luminance = Buf<int16_t>::alloc(c.blocks.gridCells(), c.memory);
    if (!luminance) return Status::noMemory;
    // Has to come before `prepareTables`, which clears the reference's grid when there aren't
    // three frames.
    std::copy_n(c.corrections.lumaDeltaRefGrid.data(), c.blocks.gridCells(), luminance.data());
    TOV_TRY(prepareTables(c));
    if (c.matchSwitch) {
        if (KME_BlendingImage_UVRegion(c.memory, &c, 0, 0, luminance.data(), 0, 0, c.blocks.frameGridCols,
                                       c.blocks.frameGridRows) != TOV_OK)
            return Status::noMemory;
    } else if (!c.corrections.brightWeightGrid) {
        // A grid that is already there is kept with its contents; only a missing one is replaced
        // by zeros.
        c.corrections.brightWeightGrid = Buf<int16_t>::zeroed(c.blocks.gridCells(), c.memory);
        if (!c.corrections.brightWeightGrid) return Status::noMemory;
    }
    // Where a role has a deghosting grid it replaces the weights from the start of the grid, so
    // the weight grid must be at least as long. Roles without one keep their weights.
    for (size_t r = 0; r < 3; ++r)
        if (c.cells.deghostGrids[r])
            std::copy(c.cells.deghostGrids[r].begin(), c.cells.deghostGrids[r].end(),
                      c.cells.weightGrids[r].begin());
    setResultRows(c, toneFrames, toneOption, width);
    return Status::ok;
}

// ---- tone ----

bool isPairs(uint32_t format) { return format == TOV_NV12 || format == TOV_NV21; }

}  // namespace
}  // namespace tov

using namespace tov;

// Derives contrast, saturation and brightness from the tone level and the scene, fills the tables
// for them, then builds the tone mapping. The gain table is made last and only if that succeeded.
int32_t KME_TonePreStage(PlatMemHandle memory, KmeExpContext* context, const __tag_PXFR_OFFSCREEN* frames,
                         const __tag_PXFR_OFFSCREEN* toneFrames) {
    if (!context || !frames || !toneFrames) return TOV_INVALID;
    KmeExpContext& c = *context;
    // The extra strength starts at tone 26 with 2 and grows by two a step, so 50 gives 50. Below
    // 26 it is zero and the brightness isn't lowered.
    const int tone = c.toneParams.toneLevel, extra = tone >= 26 ? 2 * tone - 50 : 0;
    const int brightness = c.toneParams.brightnessLevel - (tone >= 26 ? 5 : 0);
    // For `sceneValueB` 10, tone 30 and `sceneValueA` 12, without `blendMode`, this is 10 + 10 +
    // 10 + 5 = 35.
    const int contrast =
        c.sceneValueB + extra + (c.sceneValueA > 10 ? 10 : 0) + (c.fusion.blendMode ? 25 : 5);
    // If the two offsets together reach 16, the scene no longer counts and saturation rises only
    // above tone 50: tone 60 gives 10. The offset added later is capped at a total of 100.
    const bool alike = std::abs(c.matching.matchOffsets[0]) + std::abs(c.matching.matchOffsets[1]) < 16;
    const int saturation = alike ? std::max(c.sceneValueA + extra, 0) : std::max(tone - 50, 0);

    c.merged.mergedLumaPitch = frames[0].width;
    // Interleaved chroma holds both samples in one row and so is as wide as the luma; separate
    // planes take half.
    c.merged.mergedChromaPitch1 = isPairs(toneFrames[0].format) ? frames[0].width : frames[0].width / 2;
    c.merged.mergedChromaPitch2 = frames[0].width / 2;
    setContrast(c.tone, contrast);
    KME_InitSaturationTable(context, 0, std::min(saturation + c.toneParams.saturationOffset, 100), 0);
    KME_SetTonemapDetail(memory, context, 0, brightness, 0);
    const __tag_PXFR_OFFSCREEN& out = toneFrames[0];
    const int32_t status =
        c.frames.bayerInput
            ? KME_GenerateTonemappingBayer(memory, context)
            : KME_GenerateTonemappingNormal(memory, context, frames, 0, out.width, out.height, out.format);
    return status != TOV_OK ? status : KME_TonemapGainLUT(memory, context, tone);
}

int32_t KME_BlendingImageYUYVPreStage(PlatMemHandle, KmeExpContext* context, const uint8_t* const*,
                                      int32_t frameCount, const __tag_PXFR_OFFSCREEN* toneFrames,
                                      int32_t toneOption, int32_t width, int32_t, const void*, int32_t,
                                      const void*) {
    if (!context) return TOV_NO_MEMORY;
    // Stored before `preBlend`, which reads it to choose the corrections and to size the
    // reciprocals.
    context->frames.frameCount = frameCount;
    return code(preBlend(*context, toneFrames, toneOption, width));
}

// Takes the frame count already in the context. `preBlend` opens band 0, so the loop starts at 1,
// and it ends at the first failure.
int32_t KME_BlendingImageYUYV422Interleave_Stage1(PlatMemHandle, KmeExpContext* context,
                                                  const __tag_PXFR_OFFSCREEN* toneFrames, int32_t toneOption,
                                                  const void*, int32_t, const void*) {
    if (!context || !context->frames.inputFrames) return TOV_NO_MEMORY;
    const int width = context->frames.inputFrames[0].width;
    Status status = preBlend(*context, toneFrames, toneOption, width);
    for (size_t band = 1; band < context->merged.bands.size() && status == Status::ok; ++band)
        status = openBand(*context, context->merged.bands[band], width);
    return code(status);
}

// Prepares exactly two bands, each with its own rings, and the rows for the seam between them.
int32_t KME_BlendingImageYUYV422Interleave_dual_Stage1(PlatMemHandle, KmeExpContext* context,
                                                       const uint8_t* const*, int32_t frameCount,
                                                       const __tag_PXFR_OFFSCREEN* toneFrames,
                                                       int32_t toneOption, int32_t width, int32_t,
                                                       const void*, int32_t, const void*,
                                                       KmeProgressCallback callback, void* userData) {
    if (!context) return TOV_NO_MEMORY;
    KmeExpContext& c = *context;
    c.frames.frameCount = frameCount;
    Status status = preBlend(c, toneFrames, toneOption, width);
    if (status != Status::ok) return code(status);
    // Progress advances only if there is a callback. An answer of 6 stops the run before the
    // second band is opened; what `preBlend` allocated stays in the context.
    if (callback && callback(c.outcome.progress += 2, 0, userData) == 6) return TOV_OVER_TIME;
    status = openBand(c, c.merged.bands[1], width);
    for (size_t band : {0u, 1u})
        if (status == Status::ok) status = openRings(c, c.merged.bands[band].rings, toneFrames[0]);
    if (status == Status::ok) status = openRings(c, c.merged.seamRows, toneFrames[0]);
    return code(status);
}

int32_t KME_LumChange(int16_t* delta, const int16_t* ref, int32_t width, int32_t height,
                      const uint16_t* table, const uint8_t* lut, int32_t mode) {
    changeLuma(delta, ref, int64_t{width} * height, {table, lut}, mode);
    return TOV_OK;
}

// Cells on the border have no four neighbours and are copied unchanged. `src` and `dst` must not
// overlap, or cells already replaced would count as neighbours of later ones.
int32_t KME_RemoveLumChangeIsolateBlock(const int16_t* src, int16_t* dst, int32_t cols, int32_t rows) {
    std::copy_n(src, int64_t{cols} * rows, dst);
    for (int y = 1; y + 1 < rows; ++y)
        for (int x = 1; x + 1 < cols; ++x) {
            const int64_t i = int64_t{y} * cols + x;
            const int around[] = {src[i - 1], src[i - cols], src[i + 1], src[i + cols]};
            // A cell is isolated if it is at least 21 and two or more of its neighbours are below
            // 10. A cell of 30 among 5, 8, 20 and 25 becomes -10; with -20 in place of the 5 it
            // becomes -20.
            if (src[i] < 21 || std::count_if(around, around + 4, [](int v) { return v < 10; }) < 2) continue;
            dst[i] = static_cast<int16_t>(std::min(*std::min_element(around, around + 4), -10));
        }
    return TOV_OK;
}

// Halves by taking every second pixel of every second row, without averaging. The source needs at
// least `2 * dstHeight - 1` rows.
int32_t KME_CreateDownImagePoint(int32_t, const uint8_t* src, int32_t, int32_t, int32_t srcPitch, int32_t,
                                 int32_t, uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch,
                                 int32_t, int32_t mode) {
    struct Way {
        int step, offset, bytes;
    };
    // Steps are in bytes and span two source pixels. Modes 1 and 4 take the first byte of pixels
    // of one and two bytes, mode 2 the middle byte of three, mode 3 all three.
    constexpr Way ways[] = {{2, 0, 1}, {6, 1, 1}, {6, 0, 3}, {4, 0, 1}};
    // An unknown mode leaves `dst` untouched and still returns `TOV_OK`.
    if (mode < 1 || mode > 4) return TOV_OK;
    const Way way = ways[mode - 1];
    for (int y = 0; y < dstHeight; ++y)
        for (int x = 0; x < dstWidth; ++x)
            std::copy_n(src + int64_t{2 * y} * srcPitch + int64_t{way.step} * x + way.offset, way.bytes,
                        dst + int64_t{y} * dstPitch + int64_t{way.bytes} * x);
    return TOV_OK;
}
