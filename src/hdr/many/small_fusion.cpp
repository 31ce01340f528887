// The look of the picture, decided on the reduced frames: they are fused, brought to the levels of the
// reference, and what each frame lacks to that look becomes a grid that the merge draws over it.
#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "base/numeric.h"
#include "hdr/frames/guided_lines.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/fusion/adaptive_tone.h"
#include "hdr/fusion/exposure_fusion.h"
#include "hdr/fusion/ghost_grid.h"
#include "hdr/many/context.h"
#include "hdr/many/exposure.h"
#include "hdr/many/level_curves.h"
#include "hdr/many/tone_tables.h"
#include "mat/map_pixels.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

using Bytes = Plane<uint8_t>;

constexpr GuidedWindow kGuide = {16, 4.0};

/// The three weights of the fusion, in the order of its exposures.
struct Premasks {
    // Views into the context, so writing here changes its premasks. The names tell the places, not
    // the frames: `bright` weighs the darkest frame, `dark` the brightest and `mid` the reference.
    Bytes bright, dark, mid;

    explicit Premasks(const KmeExpContext& c)
        : bright(c.atReducedSize(c.premasks.premaskBright)),
          dark(c.atReducedSize(c.premasks.premaskDark)),
          mid(c.atReducedSize(c.premasks.premaskMid)) {}
};

void clear(const Buf<uint8_t>& b) { std::fill(b.begin(), b.end(), uint8_t{0}); }

void copyPlane(QcvParallelPool* pool, Plane<const uint8_t> from, Bytes to) {
    mapPixels(pool, to, from, [](uint8_t v) { return v; });
}

const uint32_t* histogramOf(const KmeExpContext& c, HdrRole role) {
    // Histograms are stored by frame, so the role is translated first.
    return c.exposures.frameHistograms[0][static_cast<size_t>(c.frameOf(role))].data();
}

/// Where frames disagree, one of them dominates.
void decideGhosts(KmeExpContext& c) {
    if (!c.ghosts.ghostMasks[0]) return;
    const Premasks m(c);
    // Changes the premasks in place. The ghost masks go in as 0, 2, 1 beside bright, dark and mid,
    // and the rows are packed without gaps.
    KME_GhostPreMask8(c.memory, m.bright.data, m.dark.data, m.mid.data, m.mid.width, m.mid.height,
                      m.mid.width, c.ghosts.ghostMasks[0].data(), c.ghosts.ghostMasks[2].data(),
                      c.ghosts.ghostMasks[1].data(), m.mid.width);
}

// ---- 8-bit layouts ----

/// The 12-bit result in 10 bits, brighter and with more contrast.
void applyOutputCurve(KmeExpContext& c, const KmeToneParams& tone) {
    const int by = tone.brightnessLevel - 3;
    // Level 3 is neutral, and steps up and down mirror each other: level 5 gives 1.028 and level 1
    // gives 1 / 1.028.
    const double gamma = by >= 0 ? 1 + by * 0.014 : 1 / (1 - by * 0.014);
    // Skin gets no extra contrast. Otherwise level 26 gives 27 * 0.005 = 0.135, and lower levels
    // get 0.125.
    const double contrast = c.people.skinMask      ? 0
                            : tone.toneLevel >= 26 ? (2 * tone.toneLevel - 25) * 0.005
                                                   : 0.125;
    // One entry for each 12-bit value, filled with 10 bits: >> 2 turns 4095 into 1023.
    // `brightnessCurve` is given the distance from the top, 4095 - i.
    std::array<uint16_t, 4096> curve;
    for (int i = 0; i < 4096; ++i)
        curve[static_cast<size_t>(i)] =
            static_cast<uint16_t>(contrastCurve(brightnessCurve(4095 - i, 4096, gamma), contrast) >> 2);
    const Plane<uint16_t> luma = c.work.reducedLuma16.plane<uint16_t>();
    mapPixels(c.pool, luma, luma, [&](uint16_t v) { return curve[std::min<size_t>(v, 4095)]; });
    // From here the plane holds 10 bits. The choice of tables, the shifts and the histogram go by
    // this number, so it must change together with the pixels.
    c.work.reducedLumaDepth = 10;
}

Status fuseLuma(KmeExpContext& c, const KmeToneParams& tone) {
    const Premasks m(c);
    const Exposures exposures = {
        {{c.reduced(kDarkest), m.bright}, {c.reduced(kBrightest), m.dark}, {c.reduced(kReference), m.mid}}};
    const int levels = levelsToPixel(std::max(m.mid.width, m.mid.height));
    // Without the wide plane, the fusion writes the 8-bit frame directly. With it, that frame gets
    // no luma here; stretchLuma derives it from the wide plane later.
    if (!c.work.reducedLuma16) return fuseExposures(c.pool, exposures, c.work.reducedFrame.plane(), levels);
    const auto fused = Buf<int16_t>::alloc(int64_t{m.mid.width} * m.mid.height);
    if (!fused) return Status::noMemory;
    const Plane<int16_t> plane = fused.plane(m.mid.width, m.mid.height);
    TOV_TRY(fuseExposures(c.pool, exposures, plane, levels));
    const AdaptiveTone adaptive = {
        tone.shadowLevel, tone.midtoneLevel, tone.highlightLevel, tone.contrastLevel, {}, {}};
    adaptTone(c.pool, plane, adaptive, c.work.reducedLuma16.plane<uint16_t>());
    applyOutputCurve(c, tone);
    return Status::ok;
}

// Luma and colours need different weights, so ghosts are decided twice from the same saved
// premasks. The first decision serves the luma fusion. The second is adjusted with the deghost
// weights, where there are any, and stays in the context for fuseColours.
Status fuseWithGhosts(KmeExpContext& c, const KmeToneParams& tone) {
    const Premasks m(c);
    std::array<Buf<uint8_t>, 3> kept;
    const Bytes masks[] = {m.bright, m.dark, m.mid};
    for (size_t i = 0; i < 3; ++i) {
        kept[i] = Buf<uint8_t>::alloc(int64_t{m.mid.width} * m.mid.height);
        if (!kept[i]) return Status::noMemory;
        copyPlane(c.pool, masks[i], c.atReducedSize(kept[i]));
    }
    decideGhosts(c);
    TOV_TRY(fuseLuma(c, tone));
    // 128 is neutral chroma: the frame stays grey until fuseColours fills these planes.
    for (int p : {1, 2})
        mapPixels(c.pool, c.work.reducedFrame.plane(p), c.work.reducedFrame.plane(p),
                  [](int) { return 128; });
    // Colours are fused later, with weights of their own.
    for (size_t i = 0; i < 3; ++i) copyPlane(c.pool, c.atReducedSize(kept[i]), masks[i]);
    decideGhosts(c);
    if (!c.ghosts.deghostWeights[0]) return Status::ok;
    const auto weights = [&](HdrRole role, int y) {
        return c.atReducedSize(c.ghosts.deghostWeights[role]).row(y);
    };
    for (int y = 0; y < m.mid.height; ++y)
        adjustUVpreMask(m.bright.row(y), m.dark.row(y), m.mid.row(y), m.mid.width, 1, m.mid.width,
                        weights(kDarkest, y), weights(kBrightest, y), weights(kReference, y),
                        c.reduced(kReference).row(y));
    return Status::ok;
}

/// What each frame lacks to the fused level, 256 for nothing.
void writeGrids(KmeExpContext& c) {
    // Must be read after the stretch, so that the grids lead to the stretched level: fused 200
    // over own 180 gives 276. The offset keeps values between 1 and 511; the colour grids have no
    // offset and are centred on 0.
    const Plane<const uint8_t> fused = c.work.reducedFrame.plane();
    for (HdrRole role : {kReference, kDarkest, kBrightest})
        mapPixels(c.pool, c.atReducedSize(c.fusion.fusionGrids[role]), fused,
                  Plane<const uint8_t>(c.reduced(role)), [](int f, int own) { return 256 + f - own; });
}

// Both are 8-bit levels, whatever the depth of the luma.
struct Ends {
    int32_t highlight = 0, shadow = 0;
};

Status stretchLuma(KmeExpContext& c, const uint32_t* fusedHistogram, Ends fused, Ends reference) {
    // At depth 10 the shift is 2: an end at 200 becomes 800, and the curve has 1024 entries.
    const int depth = c.work.reducedLuma16 ? c.work.reducedLumaDepth : 8, shift = depth - 8;
    const auto curve = Buf<uint16_t>::alloc(int64_t{1} << depth);
    if (!curve) return Status::noMemory;
    const CurveLevels levels = {fusedHistogram,
                                histogramOf(c, kReference),
                                {fused.shadow << shift, fused.highlight << shift},
                                {0, reference.highlight << shift},
                                depth};
    if (!c.work.reducedLuma16) {
        CurveLevels narrow = levels;
        // The fused highlight may not lie above the reference's: 250 against 240 counts as 240.
        narrow.fusedEnds.highlight = std::min(fused.highlight, reference.highlight);
        stretchCurve(narrow, curve.data());
        const Bytes luma = c.work.reducedFrame.plane();
        mapPixels(c.pool, luma, luma, [&](uint8_t v) { return curve[v]; });
        return Status::ok;
    }
    if (c.people.skinMask) {
        decileCurve(levels, curve.data());
    } else {
        buildLevelCurve16(levels, c.atNight() ? 30 : 10, curve.data());
    }
    const Plane<uint16_t> wide = c.work.reducedLuma16.plane<uint16_t>();
    // A value past the end of the curve takes its last entry.
    mapPixels(c.pool, wide, wide, [&](uint16_t v) { return curve[std::min<int64_t>(v, curve.size() - 1)]; });
    // The 8-bit frame must follow the wide one, since writeGrids reads it.
    mapPixels(c.pool, c.work.reducedFrame.plane(), wide, [=](uint16_t v) { return clampU8(v >> shift); });
    return Status::ok;
}

// ---- Bayer: 10 bits in two planes, and no grids ----

struct TenBits {
    // `high` holds the upper two bits and `low` the other eight: 800 is stored as 3 and 32.
    Bytes high, low;

    int get(int x, int y) const { return high.row(y)[x] << 8 | low.row(y)[x]; }
    void set(int x, int y, int v) const {
        high.row(y)[x] = static_cast<uint8_t>(v >> 8);
        low.row(y)[x] = static_cast<uint8_t>(v);
    }
};

/// What another frame would show where the reference has a level.
std::array<uint8_t, 256> levelsIn(const KmeExpContext& c, HdrRole role) {
    std::array<uint8_t, 256> levels;
    const uint8_t* const given = role == kDarkest ? c.levelTableA : c.levelTableB;
    // A given table wins. Otherwise each level is turned into light, divided by the ratio and
    // turned back: light 2000 at ratio 4 becomes 500, while at ratio 0.25 it would be 8000 and is
    // cut to 4095.
    const double ratio = given ? 1 : lightRatio(c.byRole(), role, c.lumWeightTable);
    for (size_t v = 0; v < levels.size(); ++v)
        levels[v] = given ? given[v]
                          : c.gammaTable8[truncSat<uint16_t>(std::min(c.lumWeightTable[v] / ratio, 4095.0))];
    return levels;
}

/// Where the grid votes for it, the mixture comes from `single`, smoothed along the edges of its frame.
Status mixSingle(KmeExpContext& c, const TenBits& fused, Bytes single, Plane<const uint8_t> guide,
                 Plane<const uint8_t> grid) {
    // Filters in place, so `single` has to be filled anew before the next mix.
    TOV_TRY(guideValues(c.pool, guide, single, kGuide, single));
    forEachRow(c.pool, single.height, [&](int y) {
        for (int x = 0; x < single.width; ++x) {
            const int m = upsampleGhostGrid4x(grid, x, y);
            // `single` has 8 bits and the mixture 10, hence the 4: level 200 enters as 800. Where
            // the grid gives 0, the pixel isn't touched.
            if (m) fused.set(x, y, (fused.get(x, y) * (255 - m) + 4 * single.row(y)[x] * m) >> 8);
        }
    });
    return Status::ok;
}

// A weighted mean of the three frames comes first, then two corrections where the ghost grids
// vote. The first draws on the reference alone, the second on the brightest frame alone, and it is
// laid over the result of the first.
Status fuseBayer(KmeExpContext& c) {
    const Premasks m(c);
    const Bytes reference = c.reduced(kReference), darkest = c.reduced(kDarkest),
                brightest = c.reduced(kBrightest);
    const TenBits fused = {c.work.reducedFrame.plane(0), c.work.reducedFrame.plane(1)};
    const int width = reference.width, height = reference.height;
    forEachRow(c.pool, height, [&](int y) {
        for (int x = 0; x < width; ++x) {
            const int w1 = m.bright.row(y)[x], w2 = m.dark.row(y)[x], w3 = m.mid.row(y)[x];
            const int last = reference.row(y)[x];
            const int sum = darkest.row(y)[x] * w1 + brightest.row(y)[x] * w2 + last * w3;
            // Multiplying before the division saves the fraction: levels 100 and 101 at weight 100
            // each give 80400 / 200 = 402, which is 100.5 in 10 bits.
            fused.set(x, y, weightedMean(4 * sum, w1 + w2 + w3, 4 * last));
        }
    });
    if (!c.cells.ghostGrids[0]) return Status::ok;
    const int64_t pixels = int64_t{width} * height;
    const auto a = Buf<uint8_t>::alloc(pixels), b = Buf<uint8_t>::alloc(pixels),
               out = Buf<uint8_t>::alloc(pixels);
    const auto grid = Buf<uint8_t>::alloc(c.blocks.gridCells());
    if (!a || !b || !out || !grid) return Status::noMemory;
    const Bytes asDark = a.plane(width, height), asBright = b.plane(width, height),
                single = out.plane(width, height);
    const Plane<uint8_t> cells = grid.plane(c.blocks.frameGridCols, c.blocks.frameGridRows);

    // The other frames show something else there, so the reference stands for all exposures, and its own
    // edges guide the filter: the darkest frame's are those of what has moved.
    const auto darkLevels = levelsIn(c, kDarkest), brightLevels = levelsIn(c, kBrightest);
    // Two exposures are derived from the reference and then weighed with it like real ones.
    mapPixels(c.pool, asDark, reference, [&](uint8_t v) { return darkLevels[v]; });
    mapPixels(c.pool, asBright, reference, [&](uint8_t v) { return brightLevels[v]; });
    meanOfExposures(c.pool, {{{asDark, m.bright}, {asBright, m.dark}, {reference, m.mid}}}, single);
    TOV_TRY(mixSingle(c, fused, single, reference,
                      c.cells.ghostGrids[0].plane(c.blocks.frameGridCols, c.blocks.frameGridRows)));

    // asBright changes its part: it now holds the brightest frame at the reference's levels and
    // stands for the reference below. It must be filled before asDark, which is derived from it.
    mapPixels(c.pool, asBright, brightest, [&](uint8_t v) { return c.matching.brightMatchTable[v]; });
    mapPixels(c.pool, asDark, asBright, [&](uint8_t v) { return darkLevels[v]; });
    meanOfExposures(c.pool, {{{asDark, m.bright}, {brightest, m.dark}, {asBright, m.mid}}}, single);
    // The blur works on a copy, so the context's ghost grid keeps its values.
    std::copy(c.cells.ghostGrids[3].begin(), c.cells.ghostGrids[3].end(), grid.begin());
    TOV_TRY(KME_BoxBlur_Byte(c.pool, cells, 2));
    return mixSingle(c, fused, single, brightest, cells);
}

void stretchBayer(KmeExpContext& c, const uint32_t* fusedHistogram, Ends fused, Ends reference) {
    std::array<uint16_t, 1024> curve;
    // The inner ends are chosen first and then scaled to 10 bits: fused shadows 10 and 16 with
    // highlights 250 and 240 give 64 and 960.
    stretchCurve(
        {fusedHistogram,
         histogramOf(c, kReference),
         {4 * std::max(fused.shadow, reference.shadow), 4 * std::min(fused.highlight, reference.highlight)},
         {4 * reference.shadow, 4 * reference.highlight},
         10},
        curve.data());
    const TenBits luma = {c.work.reducedFrame.plane(0), c.work.reducedFrame.plane(1)};
    forEachRow(c.pool, luma.high.height, [&](int y) {
        for (int x = 0; x < luma.high.width; ++x)
            luma.set(x, y, curve[static_cast<size_t>(std::min(luma.get(x, y), 1023))]);
    });
}

// ---- both ----

void countFused(const KmeExpContext& c, uint32_t* histogram) {
    if (c.frames.bayerInput) {
        KME_CalHistogramBayer(c.memory, c.work.reducedFrame.get(), histogram);
    } else if (c.work.reducedLuma16) {
        KME_CalHistogramShort(c.memory, c.work.reducedLuma16.get(), histogram, c.work.reducedLumaDepth);
    } else {
        KME_CalHistogram(c.memory, c.work.reducedFrame.get(), histogram);
    }
}

const KmeImageAOD* reducedImage(const KmeExpContext& c, HdrRole role) {
    return c.work.reducedFrames[static_cast<size_t>(c.frameOf(role))].get();
}

Ends endsOf(const KmeExpContext& c, HdrRole role, const uint32_t* histogram) {
    Ends e;
    KME_CalHighlightShadow(reducedImage(c, role), histogram, &e.highlight, &e.shadow);
    return e;
}

void setLevelTables(KmeExpContext& c, const uint32_t* fusedHistogram) {
    std::iota(c.fusion.refGammaTable.begin(), c.fusion.refGammaTable.end(), uint16_t{0});
    // Both tables start as the identity, so a level maps to itself; the dark one is calculated
    // anew just when darkGhostFlag is set.
    c.fusion.darkGammaTable = c.fusion.refGammaTable;
    if (c.ghosts.found.darkGhostFlag)
        KME_CalGammaTable(c.fusion.darkGammaTable.data(), fusedHistogram, histogramOf(c, kDarkest),
                          reducedImage(c, kDarkest), 0,
                          static_cast<float>(c.exposures.frameEvs[static_cast<size_t>(c.frameOf(kDarkest))]));
}

Status fuseSmall(KmeExpContext& c, const KmeToneParams& tone) {
    // Bit 0 sets the darkest frame's weights to 0 and bit 1 the brightest's. This has to come
    // before fuseWithGhosts saves the premasks, or restoring them would bring the old weights
    // back.
    if (c.ghosts.twoFrameMarker & 1) clear(c.premasks.premaskBright);
    if (c.ghosts.twoFrameMarker & 2) clear(c.premasks.premaskDark);
    if (const int32_t status = KME_Creat_Down(c.memory, &c, nullptr)) return static_cast<Status>(status);
    // fuseBayer reads this table, so it is made before the fusion.
    KME_GetMatchTableY(c.matching.brightMatchTable.data(), histogramOf(c, kBrightest),
                       histogramOf(c, kReference), c.reducedWidth() * c.reducedHeight(), 0, 1);
    c.fusion.brightShadowLevel =
        c.frames.bayerInput ? 0 : endsOf(c, kBrightest, histogramOf(c, kBrightest)).shadow;
    c.fusion.darkHighlightLevel = endsOf(c, kDarkest, histogramOf(c, kDarkest)).highlight;
    TOV_TRY(c.frames.bayerInput ? fuseBayer(c) : fuseWithGhosts(c, tone));

    // Counted before the stretch, as the stretching curves are made from it. It has 256 bins for
    // every layout.
    std::array<uint32_t, 256> histogram;
    countFused(c, histogram.data());
    const Ends fused = endsOf(c, kReference, histogram.data()),
               reference = endsOf(c, kReference, histogramOf(c, kReference));
    setLevelTables(c, histogram.data());
    if (c.frames.bayerInput) {
        stretchBayer(c, histogram.data(), fused, reference);
    } else {
        TOV_TRY(stretchLuma(c, histogram.data(), fused, reference));
        writeGrids(c);
    }
    // Set at the end, so a failure leaves the mode as it was.
    c.fusion.blendMode = 1;
    return Status::ok;
}

}  // namespace
}  // namespace tov

using namespace tov;

int32_t KME_Creat_Down(PlatMemHandle, KmeExpContext* context, KmeImageAOD* const*) {
    if (!context || !context->work.reducedFrames[0]) return TOV_NO_MEMORY;
    const KmeImageAOD& first = *context->work.reducedFrames[0];
    context->fusion.gridWidth = first.width;
    context->fusion.gridHeight = first.height;
    context->fusion.gridPitch = first.pitches[0];
    for (Buf<int16_t>& grid : context->fusion.fusionGrids) {
        // Two spare columns and rows: a frame of 500 by 375 gets 502 * 377 cells. Each assignment
        // releases the grid of an earlier call, and the new one starts at 0.
        grid =
            Buf<int16_t>::zeroed((int64_t{first.width} + 2) * (int64_t{first.height} + 2), context->memory);
        if (!grid) return TOV_NO_MEMORY;
    }
    return TOV_OK;
}

int32_t Cal_SmallImg(PlatMemHandle, KmeExpContext* context, KmeImageAOD* const*,
                     const KmeToneParams* toneParams) {
    if (!context || !context->premasks.premaskMid || !context->work.reducedFrame) return TOV_NO_MEMORY;
    // Parameters that are passed in serve this call and aren't stored; easeHighlights later reads
    // those of the context.
    return code(fuseSmall(*context, toneParams ? *toneParams : context->toneParams));
}

int32_t CalculateLowRatio() { return 0; }
