// Merges bands of rows into light. tone_bands.h sets the tone at once.
#pragma once

#include "hdr/merge/merged_store.h"
#include "hdr/merge/row_lines.h"
#include "hdr/merge/row_merge.h"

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

    /// Lasts as long as this.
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
        mergeRow(source.row(y), lines.runs(),
                 LightRow<L, ToSharedLight>{{in.frames[kReference].template row<L>(y, in.height),
                                             store.open(y - in.rect.top), buffers.group.data()},
                                            light.stretch(lines.lines()),
                                            {{}, light.matching.darkestColours.data()}});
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

}  // namespace tov
