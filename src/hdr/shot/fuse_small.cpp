// The look of the picture, decided on the reduced frames: they are fused, brought to the levels of the
// reference, and what each frame lacks to that look becomes a grid that the merge draws over it.
#include <algorithm>
#include <array>
#include <numeric>

#include "base/numeric.h"
#include "hdr/fusion/adaptive_tone.h"
#include "hdr/fusion/exposure_fusion.h"
#include "hdr/shot/bayer_fusion.h"
#include "hdr/shot/statistics.h"
#include "hdr/shot/steps.h"
#include "hdr/shot/tone_tables.h"
#include "mat/map_pixels.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

using Bytes = Plane<uint8_t>;

/// What decides about the look besides the frames.
struct Look {
    // Only a reference: the parameters must outlive the Look, which fuseSmall keeps for a single
    // call.
    const KmeToneParams& tone;
    bool people, night;
};

void clear(const Buf<uint8_t>& b) { std::fill(b.begin(), b.end(), uint8_t{0}); }

// Names the pixel type, so that callers can pass a Bytes as the source and have it converted.
void copyPlane(QcvParallelPool* pool, Plane<const uint8_t> from, Bytes to) {
    copyPlane<uint8_t>(pool, from, to);
}

/// Where frames disagree, one of them dominates.
void decideGhosts(const std::array<Buf<uint8_t>, 3>& ghosts, const Premasks& m) {
    // Without ghost masks the premasks stay as they are. Otherwise they are rewritten in place, so
    // running this twice needs a fresh copy in between.
    if (!ghosts[0]) return;
    KME_GhostPreMask8(nullptr, m.bright.data, m.dark.data, m.mid.data, m.mid.width, m.mid.height, m.mid.width,
                      ghosts[0].data(), ghosts[2].data(), ghosts[1].data(), m.mid.width);
}

// ---- 8-bit layouts ----

/// The 12-bit result in 10 bits, brighter and with more contrast.
std::array<uint16_t, 4096> outputCurve(const Look& look) {
    // Level 3 is neutral. Steps either way mirror each other: level 5 gives a gamma of 1.028 and
    // level 1 its reciprocal.
    const int by = look.tone.brightnessLevel - 3;
    const double gamma = by >= 0 ? 1 + by * 0.014 : 1 / (1 - by * 0.014);
    // The formula would give 0.125 at level 25, so from 26 on the contrast grows by 0.01 a level
    // without a jump. Pictures with people get none.
    const double contrast = look.people                 ? 0
                            : look.tone.toneLevel >= 26 ? (2 * look.tone.toneLevel - 25) * 0.005
                                                        : 0.125;
    std::array<uint16_t, 4096> curve;
    for (int i = 0; i < 4096; ++i)
        curve[static_cast<size_t>(i)] =
            static_cast<uint16_t>(contrastCurve(brightnessCurve(4095 - i, 4096, gamma), contrast) >> 2);
    return curve;
}

// Takes one of two paths. Without `reducedLuma16` the result goes straight into the 8-bit plane.
// With it the frames are fused into a temporary 16-bit plane, toned into `reducedLuma16` and
// brought to 10 bits there; the 8-bit plane then gets its luma only in stretchLuma.
Status fuseLuma(QcvParallelPool* pool, const Exposures& exposures, const Look& look, ShotWork& work) {
    const int width = exposures[0].pixels.width, height = exposures[0].pixels.height;
    const int levels = levelsToPixel(std::max(width, height));
    if (!work.reducedLuma16) return fuseExposures(pool, exposures, work.fused.plane(), levels);
    const auto fused = Buf<int16_t>::alloc(int64_t{width} * height);
    if (!fused) return Status::noMemory;
    const Plane<int16_t> plane = fused.plane(width, height);
    TOV_TRY(fuseExposures(pool, exposures, plane, levels));
    const KmeToneParams& tone = look.tone;
    const AdaptiveTone adaptive = {
        tone.shadowLevel, tone.midtoneLevel, tone.highlightLevel, tone.contrastLevel, {}, {}};
    const Plane<uint16_t> luma = work.reducedLuma16.plane<uint16_t>();
    adaptTone(pool, plane, adaptive, luma);
    const auto curve = outputCurve(look);
    // The curve has 4096 entries, so larger values take the last one.
    mapPixels(pool, luma, luma, [&](uint16_t v) { return curve[std::min<size_t>(v, 4095)]; });
    // countFused and stretchLuma go by this depth, so it must change together with the pixels.
    work.reducedLumaDepth = 10;
    return Status::ok;
}

/// Colours are fused later. Near the ends of the levels they come from the frame that has most of the weight.
void weighColours(const ShotGhosts& ghosts, Plane<const uint8_t> luma, const Premasks& m) {
    // The first buffer stands for all three: if it exists, the rows of the other two are used as
    // well.
    if (!ghosts.deghostWeights[0]) return;
    const auto weights = [&](HdrRole role, int y) {
        return m.size().plane(ghosts.deghostWeights[role]).row(y);
    };
    for (int y = 0; y < m.mid.height; ++y)
        adjustUVpreMask(m.bright.row(y), m.dark.row(y), m.mid.row(y), m.mid.width, 1, m.mid.width,
                        weights(kDarkest, y), weights(kBrightest, y), weights(kReference, y), luma.row(y));
}

// The premasks are needed twice, for luma and for the colour weights, and ghosts are decided
// afresh each time. Copies taken before the first decision allow that.
Status fuseWithGhosts(QcvParallelPool* pool, const ShotByRole& shot, const ShotGhosts& ghosts,
                      const Premasks& m, const Look& look, ShotWork& work) {
    std::array<Buf<uint8_t>, 3> kept;
    const Bytes masks[] = {m.bright, m.dark, m.mid};
    for (size_t i = 0; i < 3; ++i) {
        kept[i] = Buf<uint8_t>::alloc(m.size().pixels());
        if (!kept[i]) return Status::noMemory;
        copyPlane(pool, masks[i], m.size().plane(kept[i]));
    }
    decideGhosts(ghosts.ghostMasks, m);
    // The names cross over: the bright premask belongs to the darkest frame and the dark one to
    // the brightest.
    TOV_TRY(fuseLuma(pool,
                     {{{shot.reduced(kDarkest), m.bright},
                       {shot.reduced(kBrightest), m.dark},
                       {shot.reduced(kReference), m.mid}}},
                     look, work));
    // 128 is neutral, so the reduced picture has no colour of its own.
    for (int p : {1, 2}) {
        const Bytes chroma = work.fused.plane(p);
        mapPixels(pool, chroma, chroma, [](int) { return 128; });
    }
    // Brings back the premasks from before the ghosts were decided. The colour weights thus start
    // from the same state as the luma did, whatever the fusion left in the masks.
    for (size_t i = 0; i < 3; ++i) copyPlane(pool, m.size().plane(kept[i]), masks[i]);
    decideGhosts(ghosts.ghostMasks, m);
    weighColours(ghosts, shot.reduced(kReference), m);
    return Status::ok;
}

/// What each frame lacks to the fused level, 256 for nothing.
void writeGrids(QcvParallelPool* pool, const ShotByRole& shot, Plane<const uint8_t> fused,
                ShotFusion& fusion) {
    // Both levels are 8 bits, so entries lie between 1 and 511. A fused 140 over a frame's 100
    // gives 296.
    for (HdrRole role : {kReference, kDarkest, kBrightest})
        mapPixels(pool, shot.size().plane(fusion.fusionGrids[role]), fused, shot.reduced(role),
                  [](int f, int own) { return 256 + f - own; });
}

/// `levels` are those of 8 bits.
Status stretchLuma(QcvParallelPool* pool, CurveLevels levels, const Look& look, ShotWork& work) {
    // Turns the 8-bit ends into levels of the working depth, builds one curve and applies it in
    // place. At 10 bits the shift is 2, so a highlight of 235 becomes 940.
    const int depth = work.reducedLuma16 ? work.reducedLumaDepth : 8, shift = depth - 8;
    const auto curve = Buf<uint16_t>::alloc(int64_t{1} << depth);
    if (!curve) return Status::noMemory;
    const LevelEnds fused = levels.fusedEnds, reference = levels.referenceEnds;
    levels.fusedEnds = {fused.shadow << shift, fused.highlight << shift};
    // The reference's shadow is set to 0 for all curves, so the fused shadow end is drawn down to
    // black.
    levels.referenceEnds = {0, reference.highlight << shift};
    levels.depth = depth;
    if (!work.reducedLuma16) {
        // Keeps the curve from darkening highlights: with fused 240 and reference 220, level 220
        // stays at 220.
        levels.fusedEnds.highlight = std::min(fused.highlight, reference.highlight);
        stretchCurve(levels, curve.data());
        const Bytes luma = work.fused.plane();
        mapPixels(pool, luma, luma, [&](uint8_t v) { return curve[v]; });
        return Status::ok;
    }
    // People get the curve through all deciles, other pictures a single knot, which sits at a
    // higher share of the pixels at night.
    if (look.people) {
        decileCurve(levels, curve.data());
    } else {
        buildLevelCurve16(levels, look.night ? 30 : 10, curve.data());
    }
    const Plane<uint16_t> wide = work.reducedLuma16.plane<uint16_t>();
    mapPixels(pool, wide, wide, [&](uint16_t v) { return curve[std::min<int64_t>(v, curve.size() - 1)]; });
    // The 8-bit plane is filled only now, from the stretched luma, and must be ready before
    // writeGrids reads it.
    mapPixels(pool, work.fused.plane(), wide, [=](uint16_t v) { return clampU8(v >> shift); });
    return Status::ok;
}

// ---- both ----

HdrHistogram countFused(const ShotWork& work, bool mosaic) {
    // The layout decides how to count, and the mosaic is asked for first. Wide luma is counted
    // with its depth, as the curves expect 256 bins whatever the depth.
    HdrHistogram levels;
    if (mosaic) {
        KME_CalHistogramBayer(nullptr, work.fused.get(), levels.data());
    } else if (work.reducedLuma16) {
        KME_CalHistogramShort(nullptr, work.reducedLuma16.get(), levels.data(), work.reducedLumaDepth);
    } else {
        KME_CalHistogram(nullptr, work.fused.get(), levels.data());
    }
    return levels;
}

LevelEnds endsOf(const HdrHistogram& levels, ReducedSize size) {
    // A few stray pixels must not set an end. Below 4096 pixels this is 0 and none are left out.
    const int64_t few = size.pixels() / 4096;
    return {shadowLevel(levels.data(), few), highlightLevel(levels.data(), few)};
}

/// By which the merge reads levels of the reference and of the darkest frame.
void setLevelTables(const ShotByRole& shot, const HdrHistogram& fused, bool darkGhosts, ShotFusion& fusion) {
    // Both tables start as the identity, which changes nothing. Only ghosts in the darkest frame
    // replace its table, with one made from the fused histogram and the frame's exposure.
    std::iota(fusion.refGammaTable.begin(), fusion.refGammaTable.end(), uint16_t{0});
    fusion.darkGammaTable = fusion.refGammaTable;
    const size_t darkest = shot.frameOf(kDarkest);
    if (darkGhosts)
        KME_CalGammaTable(fusion.darkGammaTable.data(), fused.data(), shot.lumas(kDarkest).data(),
                          shot.work.reducedFrames[darkest].get(), 0,
                          static_cast<float>(shot.exposures.frameEvs[darkest]));
}

/// Grids for all frames, with room for a border.
Status openGrids(const KmeImageAOD& frame, ShotFusion& fusion) {
    fusion.gridWidth = frame.width;
    fusion.gridHeight = frame.height;
    fusion.gridPitch = frame.pitches[0];
    // Each call makes new zeroed grids in place of the old ones, so nothing written earlier
    // survives. If one allocation fails, the grids before it are already new.
    for (Buf<int16_t>& grid : fusion.fusionGrids) {
        grid = Buf<int16_t>::zeroed((int64_t{frame.width} + 2) * (int64_t{frame.height} + 2));
        if (!grid) return Status::noMemory;
    }
    return Status::ok;
}

}  // namespace

// Order matters here: premasks are cleared before the fusion uses them, the fused levels are
// counted before they are stretched, and the grids come last because they compare the frames with
// the finished luma.
Status fuseSmall(KmeExpContext& c, const KmeToneParams& tone) {
    const ShotByRole shot = c.byRole();
    const ReducedSize size = shot.size();
    const Look look = {tone, static_cast<bool>(c.people.skinMask), c.atNight()};
    // The marker is a pair of bits: 1 drops the bright premask, 2 the dark one.
    // KME_CalEvIndexByExposure sets 2 for two frames, where one frame is both smallest and middle.
    if (c.ghosts.twoFrameMarker & 1) clear(c.premasks.premaskBright);
    if (c.ghosts.twoFrameMarker & 2) clear(c.premasks.premaskDark);
    TOV_TRY(openGrids(*c.work.reducedFrames[0], c.fusion));
    KME_GetMatchTableY(c.matching.brightMatchTable.data(), shot.lumas(kBrightest).data(),
                       shot.lumas(kReference).data(), static_cast<int32_t>(size.pixels()), 0, 1);
    c.fusion.brightShadowLevel = c.frames.bayerInput ? 0 : endsOf(shot.lumas(kBrightest), size).shadow;
    c.fusion.darkHighlightLevel = endsOf(shot.lumas(kDarkest), size).highlight;
    const Premasks m(c.premasks, size);
    // For Bayer input the first two planes of `fused` carry the mosaic, and countFused reads it
    // from there.
    const TenBits mosaic = {c.work.fused.plane(0), c.work.fused.plane(1)};
    const auto cells = [&](const Buf<uint8_t>& grid) {
        return grid.plane(c.blocks.frameGridCols, c.blocks.frameGridRows);
    };
    if (c.frames.bayerInput) {
        const auto& ghosts = c.cells.ghostGrids;
        TOV_TRY(fuseBayer(c.pool, c, shot, m,
                          {cells(ghosts[0]), cells(ghosts[3]), c.matching.brightMatchTable}, mosaic));
    } else {
        TOV_TRY(fuseWithGhosts(c.pool, shot, c.ghosts, m, look, c.work));
    }

    const HdrHistogram fused = countFused(c.work, c.frames.bayerInput != 0);
    const HdrHistogram& reference = shot.lumas(kReference);
    // Holds pointers into both histograms, so these must live until the stretching is done. The
    // ends are in 8-bit levels; stretchLuma scales them.
    const CurveLevels levels = {fused.data(), reference.data(), endsOf(fused, size), endsOf(reference, size),
                                8};
    setLevelTables(shot, fused, c.ghosts.found.darkGhostFlag, c.fusion);
    if (c.frames.bayerInput) {
        stretchBayer(c.pool, levels, mosaic);
    } else {
        TOV_TRY(stretchLuma(c.pool, levels, look, c.work));
        writeGrids(c.pool, shot, c.work.fused.plane(), c.fusion);
    }
    c.fusion.blendMode = 1;
    return Status::ok;
}

}  // namespace tov

using namespace tov;

// Takes the grid size from the first reduced frame, which must exist by then. The image list is
// not used.
int32_t KME_Creat_Down(PlatMemHandle, KmeExpContext* context, KmeImageAOD* const*) {
    if (!context || !context->work.reducedFrames[0]) return TOV_NO_MEMORY;
    const WorkMemory callers(context->memory);
    return code(openGrids(*context->work.reducedFrames[0], context->fusion));
}

int32_t Cal_SmallImg(PlatMemHandle, KmeExpContext* context, KmeImageAOD* const*,
                     const KmeToneParams* toneParams) {
    // A missing context, middle premask or fused picture is reported as lack of memory, before
    // anything is changed.
    if (!context || !context->premasks.premaskMid || !context->work.fused) return TOV_NO_MEMORY;
    const WorkMemory callers(context->memory);
    // Without parameters from the caller the context supplies its own.
    return code(fuseSmall(*context, toneParams ? *toneParams : context->shotTone()));
}

int32_t CalculateLowRatio() { return 0; }
