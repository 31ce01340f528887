// Merges bands of rows, into the run's merged rows or with a tone into the reference itself.
#pragma once

#include "hdr/many/tone_tables.h"
#include "hdr/merge/corrected_rows.h"
#include "hdr/merge/merged_store.h"
#include "hdr/merge/row_lines.h"

namespace tov {

/// Frames by role, and the rectangle to merge.
template <class L>
struct MergeInput {
    std::array<FramePlanes, 3> frames;
    int width, height;  ///< of each
    HdrRect rect;

    /// Groups of four columns have to begin where chroma does, and shared chroma at an even row.
    bool covers(const KmeBandRange& band) const {
        return band.bandIndex >= 0 && band.bandIndex < kHdrBands && band.rowBegin >= rect.top &&
               band.rowEnd <= rect.top + rect.height && rect.left >= 0 && rect.left % kMergeGroup == 0 &&
               rect.top >= 0 && rect.width >= 5 && rect.height >= 2 && rect.top + rect.height <= height &&
               (!L::kChromaShift || rect.top % 2 == 0);
    }
};

struct HostCallback {
    KmeProgressCallback callback;
    void* userData;
};
/// Tells the host how far a merge is, every 32 rows.
struct MergeProgress {
    HostCallback host;
    int before;  ///< what it was told last
    int span;    ///< what is added to that over `rows` rows
    int rows, firstRow = 0;

    bool goesOn(int y) const {
        return !host.callback || y % 32 != 0 ||
               host.callback(before + div0((y - firstRow) * span, rows), 0, host.userData) != 6;
    }
};

/// How often lines are made anew. In between, only the luma of the bright end may follow the rows.
struct Refresh {
    int rows;
    bool brightLumaEachRow = false;
};
template <class L>
inline constexpr Refresh kLightRefresh = {2};
template <>
inline constexpr Refresh kLightRefresh<LPI422H> = {4, true};
template <class L>
inline constexpr Refresh kToneRefresh = {4, true};
template <>
inline constexpr Refresh kToneRefresh<NV21NV12> = {4};
template <>
inline constexpr Refresh kToneRefresh<I422H> = {2};

/// Where the rows of a band come from.
template <class L>
class BandSource {
  public:
    /// `groups` is the band's own buffer.
    BandSource(const ShotShifts& shifts, const MergeInput<L>& in, uint16_t* groups,
               bool referenceStays = true)
        : shifts_(shifts),
          in_(in),
          groups_(groups),
          referenceStays_(referenceStays),
          x_(ofOthers(shifts.localDxGrids)),
          y_(ofOthers(shifts.localDyGrids)),
          growthX_(ofOthers(shifts.offsetDiffGrids[0])),
          growthY_(ofOthers(shifts.offsetDiffGrids[1])) {}

    /// Ends with this.
    RowSource<L> row(int y) const {
        const int right = in_.rect.left + in_.rect.width;
        return {y,
                in_.rect.left,
                right,
                {right, in_.rect.top + in_.rect.height},
                {x_.data(), y_.data(), growthX_.data(), growthY_.data(), shifts_.localGridCols,
                 shifts_.localGridRows - 1, (y + 128) >> 8, (y + 128) & 255},
                in_.frames,
                groups_,
                referenceStays_};
    }

  private:
    using Grids = std::array<const int32_t*, 2>;
    static Grids ofOthers(const std::array<Buf<int32_t>, 3>& byRole) {
        return {byRole[kDarkest].data(), byRole[kBrightest].data()};
    }

    const ShotShifts& shifts_;
    const MergeInput<L>& in_;
    uint16_t* groups_;
    bool referenceStays_;
    Grids x_, y_, growthX_, growthY_;
};

// ---- in light ----

/// What merges in light read of a run.
struct LightSources {
    BlockGrids blocks;
    DarkestView darkest;
    const ShotShifts& shifts;
    const ShotMatching& matching;
    const uint16_t* levelLight;  ///< of 256 levels

    explicit LightSources(const KmeExpContext& c)
        : blocks{c.cells, c.corrections, c.blocks.frameGridCols, c.matchSwitch != 0},
          darkest(DarkestView::of(c.extent, c.alignment)),
          shifts(c.shifts),
          matching(c.matching),
          levelLight(c.lumWeightTable) {}

    /// False when an earlier step hasn't made them.
    bool areReady() const { return blocks.areReady() && matching.mergeTable; }
    LightStretch stretch(const MergeLines& lines) const {
        return {0, 0, MergeTables(matching.mergeTable.data()), matching.mergeShift, levelLight, lines};
    }
};

/// Lines of corrections, checked against the colours of a row.
template <class L>
void refreshCorrections(const LightSources& light, RowLines& lines, const MergeInput<L>& in, int y, bool all,
                        bool toned) {
    if (all) lines.corrections(light.blocks, y);
    if (!light.blocks.correctsBright) return;
    if (!all) lines.brightLuma(light.blocks, y);
    BrightCheck check = brightCheck<L>(light.darkest, toned);
    check.chroma = all;
    const HdrShift d = light.darkest.moved;
    const int shifted = y - d.dy;
    if (shifted < 0 || shifted >= in.height) return;
    // What the darkest frame doesn't show isn't read.
    HdrRect valid = light.darkest.valid;
    const int right = std::min(valid.left + valid.width, in.rect.left + in.rect.width + std::min(d.dx, 0));
    valid.left = std::max({valid.left, in.rect.left, d.dx}) & ~1;
    valid.width = (right - valid.left) & ~(kMergeGroup - 1);
    checkBrightLines<L>(valid, check, y, lines.brightWeight(),
                        from<L>(in.frames[kDarkest].template row<L>(shifted, in.height), -d.dx),
                        in.frames[kReference].template row<L>(y, in.height), lines.correction(1),
                        lines.brightChroma());
}

/// Into the run's merged rows.
template <class L>
Status mergeStage(const KmeBandRange& band, const LightSources& light, const MergeInput<L>& in,
                  const MergeProgress& progress, Refresh refresh, ShotMerged& merged) {
    if (!in.covers(band)) return Status::invalid;
    HdrBandBuffers& buffers = merged.bands[static_cast<size_t>(band.bandIndex)];
    RowLines lines(buffers, in.rect, in.width);
    MergedStore<L> store(merged, band);
    if (!light.areReady() || !lines.haveRoom() || !store.isReady()) return Status::noMemory;
    const BandSource<L> source(light.shifts, in, buffers.group.data());
    for (int y = band.rowBegin; y < band.rowEnd; ++y) {
        if (!progress.goesOn(y)) return Status::overTime;
        const bool fresh = y % refresh.rows == 0 || y == band.rowBegin;
        if (fresh) lines.blockWeights(light.blocks, y);
        if (fresh || refresh.brightLumaEachRow) refreshCorrections(light, lines, in, y, fresh, false);
        const LightRow<L, ToLight> row = {{in.frames[kReference].template row<L>(y, in.height),
                                           store.open(y - in.rect.top), buffers.group.data()},
                                          light.stretch(lines.lines()),
                                          {}};
        mergeRow(source.row(y), lines.runs(), row);
    }
    return Status::ok;
}

/// One of the two bands that meet at the run's split row.
template <class L>
Status mergeLightBand(const KmeBandRange& band, KmeExpContext& c, const MergeInput<L>& in,
                      const HostCallback& host) {
    return mergeStage(band, LightSources(c), in, {host, c.outcome.progress, 50, c.extent.toneSplitRow},
                      kLightRefresh<L>, c.merged);
}

// ---- with a tone ----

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
void withBlendMerge(const LevelFusion& fusion, const HdrBandBuffers& buffers, int y, int x0, int x1,
                    const MergedRows<uint8_t>& rows, const LightStretch& common, const ToneCurves& curves,
                    const Use& use) {
    // Of two rows that share chroma the first one writes it. An odd last row has none.
    const bool lumaOnly = L::kChromaShift && (y % 2 != 0 || y + 1 == fusion.height);
    const FusionLines corrections(fusion, buffers.blendLines.data(), y, !lumaOnly);
    corrections.build(0, x0, x1);
    if constexpr (levels) {
        const MergeLines& l = common.lines;
        use(LevelRow<L>{fusion.fusion.refGammaTable.data(),
                        corrections,
                        rows,
                        {l.weight, l.firstWeight, l.secondWeight},
                        fusion.addsContrast ? curves.luma : nullptr,
                        curves.chroma[1],
                        lumaOnly,
                        fusion.keepsReference});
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
