// Merges bands of rows with a tone, usually into the reference itself: in light, or in blend mode from levels
// that are corrected to the finished picture's.
#pragma once

#include "hdr/merge/bands.h"
#include "hdr/merge/corrected_rows.h"
#include "hdr/shot/tone_tables.h"

namespace tov {

/// A band that gets its tone.
template <class L>
struct ToneBand {
    const KmeBandRange& range;
    const MergeInput<L>& in;
    const SamplePlanes<uint8_t>& to;
    MergeProgress progress;
    Refresh refresh;

    bool refreshes(int y) const { return y % refresh.rows == 0 || y == range.rowBegin; }
    BandSource<L> source(const ShotShifts& shifts, uint16_t* groups) const {
        return {shifts, in, groups, to.first.luma != in.frames[kReference].first.luma};
    }
    MergedRows<uint8_t> rows(int y, uint16_t* groups) const {
        return {in.frames[kReference].template row<L>(y, in.height),
                to.template row<L>(y - in.rect.top, in.height), groups};
    }
};

/// How a layout's tone is written when light is merged.
template <class L>
struct ToneOf {
    using Type = ToTone;
};
template <>
struct ToneOf<LPI422H> {
    using Type = ToToneWithPaleSecond;
};

template <class L>
Status mergeTonedLight(const ToneBand<L>& band, const LightSources& light, const ToneGains& gains,
                       const ToneCurves& curves, HdrBandBuffers& buffers) {
    RowLines lines(buffers, band.in.rect, band.in.width);
    if (!light.areReady() || !lines.haveRoom()) return Status::noMemory;
    uint16_t* const groups = buffers.group.data();
    const BandSource<L> source = band.source(light.shifts, groups);
    for (int y = band.range.rowBegin; y < band.range.rowEnd; ++y) {
        if (!band.progress.goesOn(y)) return Status::overTime;
        const bool fresh = band.refreshes(y);
        if (fresh) lines.blockWeights(light.blocks, y);
        if (fresh || band.refresh.brightLumaEachRow)
            refreshCorrections(light, lines, band.in, y, fresh, true);
        lines.gains(gains, y);
        mergeRow(source.row(y), lines.runs(),
                 LightRow<L, typename ToneOf<L>::Type>{
                     band.rows(y, groups), light.stretch(lines.lines()), {{curves}}});
    }
    return Status::ok;
}

template <class L>
inline constexpr bool kMergesLevels = std::is_same_v<L, NV21NV12> || std::is_same_v<L, I420>;
/// Whether a layout has a blend mode, in which its levels or their light are merged.
template <class L, bool levels = kMergesLevels<L>>
inline constexpr bool kBlends = levels || !std::is_same_v<L, I422H>;

/// What merges in blend mode read of a run.
struct BlendSources {
    LevelFusion levels;
    const ShotGhosts& ghosts;
    ReducedSize ghostSize;
    const ShotShifts& shifts;
    const ShotMatching& matching;

    bool areReady() const {
        return matching.mergeTableTone && levels.fusion.fusionGrids[8] && ghosts.deghostWeights[0] &&
               ghosts.deghostWeights[1] && ghosts.deghostWeights[2];
    }
};

/// Merged levels get the host's contrast, on top of what the fusion made of the scene. Those of NV21 and NV12
/// frames do in one mode only, and then everywhere: by parts it would show as steps.
template <class L>
LevelFusion levelFusion(const KmeExpContext& c) {
    constexpr int32_t kContrastMode = 256;
    return {c.fusion, c.frames, !std::is_same_v<L, NV21NV12> || c.modeValue == kContrastMode};
}

/// Calls use(merge) with what mergeRow needs for a row in blend mode. Of `common`, levels only take the
/// weights.
template <class L, bool levels, class Use>
void withBlendMerge(const LevelFusion& from, const HdrBandBuffers& buffers, int y, int x0, int x1,
                    const MergedRows<uint8_t>& rows, const LightStretch& common, const ToneCurves& curves,
                    const Use& use) {
    // Of two rows that share chroma the first one writes it. An odd last row has none.
    const bool lumaOnly = L::kChromaShift && (y % 2 != 0 || y + 1 == from.height);
    const FusionLines corrections(from, buffers.blendLines.data(), y, !lumaOnly);
    corrections.build(0, x0, x1);
    if constexpr (levels) {
        const MergeLines& l = common.lines;
        use(LevelRow<L>{from.fusion.refGammaTable.data(),
                        corrections,
                        rows,
                        {l.weight, l.firstWeight, l.secondWeight},
                        from.addsContrast ? curves.luma : nullptr,
                        curves.chroma[1],
                        lumaOnly,
                        from.keepsReference});
    } else {
        use(CorrectedLightRow<L>{corrections, rows, common, {curves}});
    }
}

template <class L, bool levels>
Status mergeBlended(const ToneBand<L>& band, const BlendSources& blend, const ToneCurves& curves,
                    HdrBandBuffers& buffers) {
    RowLines lines(buffers, band.in.rect, band.in.width);
    if (!blend.areReady() || !lines.haveRoom() || !buffers.blendLines) return Status::noMemory;
    uint16_t* const groups = buffers.group.data();
    const BandSource<L> source = band.source(blend.shifts, groups);
    lines.noGains();
    for (int y = band.range.rowBegin; y < band.range.rowEnd; ++y) {
        if (!band.progress.goesOn(y)) return Status::overTime;
        if (band.refreshes(y) || y % 2 == 0) lines.fineWeights(blend.ghosts, blend.ghostSize, y);
        const RowSource<L> row = source.row(y);
        withBlendMerge<L, levels>(blend.levels, buffers, y, row.x0, row.x1, band.rows(y, groups),
                                  {0, 0, MergeTables(blend.matching.mergeTableTone.data()),
                                   blend.matching.mergeShift, nullptr, lines.lines()},
                                  curves, [&](const auto& merge) { mergeRow(row, lines.runs(), merge); });
    }
    return Status::ok;
}

/// Rows and columns of the rectangle, usually into the reference's own planes. In blend mode `levels` are
/// merged instead of light. The first band alone reports, `span` over all of its rows.
template <class L, bool levels = kMergesLevels<L>>
Status mergeTone(const KmeBandRange& band, KmeExpContext& c, const MergeInput<L>& in,
                 const SamplePlanes<uint8_t>& to, const HostCallback& host, int span, Refresh refresh) {
    if (!in.covers(band)) return Status::invalid;
    HdrBandBuffers& buffers = c.merged.bands[static_cast<size_t>(band.bandIndex)];
    if (!buffers.toneLine || !to.first.luma) return Status::noMemory;
    const ToneBand<L> toned = {band,
                               in,
                               to,
                               {band.bandIndex == 0 ? host : HostCallback{}, c.outcome.progress, span,
                                band.rowEnd - band.rowBegin, band.rowBegin},
                               refresh};
    const auto lightCurve = toneOfLight(c.tone, c.gammaTable8);
    const HdrToneTables& t = c.tone;
    ToneCurves curves = {
        buffers.toneLine.data(), lightCurve.data(), {t.saturationTableA.data(), t.saturationTableA.data()}};
    if constexpr (kBlends<L, levels>) {
        if (c.fusion.blendMode) {
            // The fusion grids lead to the finished tone. The curve adds the host's contrast.
            if (levels) curves.luma = t.toneTable.data();
            return mergeBlended<L, levels>(
                toned, {levelFusion<L>(c), c.ghosts, c.frames.reducedSize(), c.shifts, c.matching}, curves,
                buffers);
        }
    }
    if (std::is_same_v<L, LPI422H>) curves.chroma[0] = t.saturationTableB.data();
    return mergeTonedLight(toned, LightSources(c), {c.gain, t.toneGainTable.data()}, curves, buffers);
}

/// One of the bands that cover the picture, in the layout's own way.
template <class L>
Status mergeToneBand(const KmeBandRange& band, KmeExpContext& c, const MergeInput<L>& in,
                     const SamplePlanes<uint8_t>& to, const HostCallback& host) {
    return mergeTone(band, c, in, to, host, 75, kToneRefresh<L>);
}

}  // namespace tov
