// Merges bands of rows, into the context's merged rows or with a tone into the reference itself.
#pragma once

#include "hdr/many/tone_tables.h"
#include "hdr/merge/corrected_rows.h"
#include "hdr/merge/merged_store.h"
#include "hdr/merge/row_lines.h"

namespace tov {

/// Frames and rectangle as hosts hand them over.
template <class L>
struct MergeInput {
    std::array<FramePlanes, 3> frames;  ///< first, second, reference
    HdrRect rect;
    int height;

    /// Groups of four columns have to begin where chroma does, and shared chroma at an even row.
    bool covers(const KmeBandRange& band) const {
        return band.bandIndex >= 0 && band.bandIndex < kHdrBands && band.rowBegin >= rect.top &&
               band.rowEnd <= rect.top + rect.height && rect.left >= 0 && rect.left % kMergeGroup == 0 &&
               rect.top >= 0 && rect.width >= 5 && rect.height >= 2 && rect.top + rect.height <= height &&
               (!L::kChromaShift || rect.top % 2 == 0);
    }
};

struct MergeProgress {
    KmeProgressCallback callback;
    void* userData;

    bool goesOn(int value) const { return !callback || callback(value, 0, userData) != 6; }
};

/// How often lines are made anew. In between, only the luma of the bright end may follow the rows.
struct Refresh {
    int rows;
    bool brightLumaEachRow = false;
};

template <class L>
RowSource<L> rowSource(const KmeExpContext& c, HdrBandBuffers& band, const MergeInput<L>& in, int y,
                       const std::array<const int32_t*, 8>& grids) {
    const int32_t* const* const g = grids.data();
    return {y,
            in.rect.left,
            in.rect.left + in.rect.width,
            {in.rect.left + in.rect.width, in.rect.top + in.rect.height},
            c.shifts.blendConstants[4],
            c.shifts.blendConstants[5],
            {g, g + 2, g + 4, g + 6, c.shifts.localGridCols, c.shifts.localGridRows - 1, (y + 128) >> 8,
             (y + 128) & 255},
            in.frames,
            band.group.data()};
}

/// x, y and their growth, each for the first and the second frame.
inline std::array<const int32_t*, 8> motionOf(const KmeExpContext& c) {
    const auto& growth = c.shifts.offsetDiffGrids;
    return {c.shifts.localDxGrids[kDarkest].data(),
            c.shifts.localDxGrids[kBrightest].data(),
            c.shifts.localDyGrids[kDarkest].data(),
            c.shifts.localDyGrids[kBrightest].data(),
            growth[0][kDarkest].data(),
            growth[0][kBrightest].data(),
            growth[1][kDarkest].data(),
            growth[1][kBrightest].data()};
}

/// Lines of corrections, checked against the colours of a row.
template <class L>
void refreshCorrections(KmeExpContext& c, RowLines& lines, const MergeInput<L>& in, int y, bool all,
                        bool toned) {
    if (all) lines.corrections(y);
    if (!c.matchSwitch) return;
    if (!all) lines.brightLuma(y);
    BrightCheck check = brightCheck<L>(c, toned);
    check.chroma = all;
    const HdrShift d = c.alignment.alignOffsets[kDarkest];
    const int shifted = y - d.dy;
    if (shifted < 0 || shifted >= in.height) return;
    // What the first frame doesn't show isn't read.
    HdrRect valid = c.extent.validRect;
    valid.left = std::max({valid.left, in.rect.left, d.dx}) & ~1;
    valid.width = std::min({c.extent.validRect.left + c.extent.validRect.width, in.rect.left + in.rect.width,
                            in.rect.left + in.rect.width + d.dx}) -
                  valid.left;
    valid.width &= ~(kMergeGroup - 1);
    checkBrightLines<L>(valid, check, y, lines.brightWeight(),
                        from<L>(in.frames[0].template row<L>(shifted, in.height), -d.dx),
                        in.frames[2].template row<L>(y, in.height), lines.correction(1),
                        lines.brightChroma());
}

/// Into the context's merged rows.
template <class L>
Status mergeStage(const KmeBandRange& band, KmeExpContext& c, const MergeInput<L>& in,
                  const MergeProgress& progress, int span, int progressRows, Refresh refresh) {
    if (!in.covers(band)) return Status::invalid;
    RowLines lines(c, band.bandIndex, in.rect);
    HdrBandBuffers& buffers = c.merged.bands[static_cast<size_t>(band.bandIndex)];
    MergedStore<L> store(c, band);
    if (!lines.isReady(false) || !store.isReady()) return Status::noMemory;
    const auto motion = motionOf(c);
    for (int y = band.rowBegin; y < band.rowEnd; ++y) {
        if (y % 32 == 0 && !progress.goesOn(c.outcome.progress + div0(span * y, progressRows)))
            return Status::overTime;
        const bool fresh = y % refresh.rows == 0 || y == band.rowBegin;
        if (fresh) lines.blockWeights(y);
        if (fresh || refresh.brightLumaEachRow) refreshCorrections(c, lines, in, y, fresh, false);
        const LightRow<L, ToLight> row = {
            {in.frames[2].template row<L>(y, in.height), store.open(y - in.rect.top), buffers.group.data()},
            {0, 0, MergeTables(c.matching.mergeTable.data()), c.matching.mergeShift, c.lumWeightTable,
             lines.lines()},
            {}};
        mergeRow(rowSource(c, buffers, in, y, motion), lines.runs(), row);
    }
    return Status::ok;
}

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
inline constexpr bool kMergesLevels = std::is_same_v<L, NV21NV12> || std::is_same_v<L, I420>;

/// Whether merged levels get the host's contrast, on top of what the fusion made of the scene. NV21 and NV12
/// frames do in one mode only, and then everywhere: by parts it would show as steps.
template <class L>
bool takesContrast(const KmeExpContext& c) {
    constexpr int32_t kContrastMode = 256;
    return !std::is_same_v<L, NV21NV12> || c.modeValue == kContrastMode;
}

inline bool isPlain(const std::array<uint16_t, 256>& levels) {
    int changed = 0;
    for (int i = 0; i < 256; ++i) changed |= levels[static_cast<size_t>(i)] ^ i;
    return changed == 0;
}

/// Calls use(merge) with what mergeRow needs for a row with a tone, in the way that the context's mode and
/// the layout ask for.
template <class L, class Out, bool levels = kMergesLevels<L>, class Use>
void withToneMerge(const KmeExpContext& c, int band, int y, int x0, int x1, const MergedRows<uint8_t>& rows,
                   uint16_t* groups, const LightStretch& common, const ToneCurves& curves, const Use& use) {
    if constexpr (levels || !std::is_same_v<L, I422H>) {
        if (c.fusion.blendMode) {
            // Of two rows that share chroma the first one writes it. An odd last row has none.
            const bool lumaOnly = L::kChromaShift && (y % 2 != 0 || y + 1 == c.frames.frameHeight);
            const FusionLines corrections(c, c.merged.bands[static_cast<size_t>(band)], y, !lumaOnly);
            corrections.build(0, x0, x1);
            const MergeLines& l = common.lines;
            if constexpr (levels) {
                return use(LevelRow<L>{c,
                                       corrections,
                                       rows,
                                       groups,
                                       {l.weight, l.firstWeight, l.secondWeight},
                                       takesContrast<L>(c) ? curves.luma : nullptr,
                                       curves.chroma[1],
                                       lumaOnly,
                                       isPlain(c.fusion.refGammaTable)});
            } else {
                return use(CorrectedLightRow<L>{corrections, rows, common, {curves}});
            }
        }
    }
    use(LightRow<L, Out>{rows, common, {{curves}}});
}

/// Rows and columns of the rectangle, usually into the reference's own planes. In blend mode `levels` are
/// merged instead of light.
template <class L, bool levels = kMergesLevels<L>>
Status mergeTone(const KmeBandRange& band, KmeExpContext& c, const MergeInput<L>& in,
                 const SamplePlanes<uint8_t>& to, const MergeProgress& progress, int progressSpan,
                 Refresh refresh) {
    if (!in.covers(band)) return Status::invalid;
    const bool blended = c.fusion.blendMode && (levels || !std::is_same_v<L, I422H>);
    RowLines lines(c, band.bandIndex, in.rect);
    HdrBandBuffers& buffers = c.merged.bands[static_cast<size_t>(band.bandIndex)];
    if (!lines.isReady(blended) || !buffers.toneLine || !to.first.luma) return Status::noMemory;
    const auto motion = motionOf(c);
    const auto lightCurve = toneOfLight(c);
    const HdrToneTables& t = c.tone;
    const bool twoCurves = std::is_same_v<L, LPI422H> && !blended;
    // In blend mode the fusion grids lead to the finished tone. The curve adds the host's contrast.
    const ToneCurves curves = {
        lines.gain(),
        blended && levels ? t.toneTable.data() : lightCurve.data(),
        {twoCurves ? t.saturationTableB.data() : t.saturationTableA.data(), t.saturationTableA.data()}};
    const uint16_t* const tables = blended ? c.matching.mergeTableTone.data() : c.matching.mergeTable.data();
    if (blended) lines.noGains();
    for (int y = band.rowBegin; y < band.rowEnd; ++y) {
        const int done = div0((y - band.rowBegin) * progressSpan, band.rowEnd - band.rowBegin);
        if (band.bandIndex == 0 && y % 32 == 0 && !progress.goesOn(c.outcome.progress + done))
            return Status::overTime;
        const bool fresh = y % refresh.rows == 0 || y == band.rowBegin;
        if (blended) {
            if (fresh || y % 2 == 0) lines.fineWeights(y);
        } else {
            if (fresh) lines.blockWeights(y);
            if (fresh || refresh.brightLumaEachRow) refreshCorrections(c, lines, in, y, fresh, true);
            lines.gains(y);
        }
        RowSource<L> source = rowSource(c, buffers, in, y, motion);
        source.referenceStays = to.first.luma != in.frames[2].first.luma;
        const MergedRows<uint8_t> rows = {in.frames[2].template row<L>(y, in.height),
                                          to.template row<L>(y - in.rect.top, in.height),
                                          buffers.group.data()};
        withToneMerge<L, typename ToneOf<L>::Type, levels>(
            c, band.bandIndex, y, source.x0, source.x1, rows, buffers.group.data(),
            {0, 0, MergeTables(tables), c.matching.mergeShift, c.lumWeightTable, lines.lines()}, curves,
            [&](const auto& merge) { mergeRow(source, lines.runs(), merge); });
    }
    return Status::ok;
}

}  // namespace tov
