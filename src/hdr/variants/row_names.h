// From the arguments of the exported line and band functions to the records of the merge: for the sources
// that define them for a layout.
#pragma once

#include "hdr/merge/tone_bands.h"
#include "hdr/variants/define.h"
#include "tovalin/toolkit/hdr_merge.h"

// A line function with a tone; TONE_LINE is how the first one's name ends.
#define TONED_LINE(which) NAME_FOR(LAYOUT, TONE_LINE, which)

#define FRAME(rows) ROWS_OF(FRAME, rows)
#define REFERENCE(rows) ROWS_OF(REFERENCE, rows)

// One of the frames, by its place in the arrays of planes.
#define FRAME_PAIRS [&](int i) { return samplePlanes(planesY[i], planesC[i], pitchY, pitchC); }
#define FRAME_PLANAR \
    [&](int i) { return samplePlanes(planesY[i], planesU[i], planesV[i], pitchY, pitchU, pitchV); }
#define FRAME_PACKED [&](int i) { return samplePlanes(planesY[i], pitchY); }

// The reference's row in a line function.
#define REFERENCE_PAIRS rowOf(planesY[2] + offsetY, planesC[2] + offsetC)
#define REFERENCE_PLANAR rowOf(planesY[2] + offsetY, planesU[2] + offsetU, planesV[2] + offsetV)
#define REFERENCE_PACKED rowOf(planesY[2] + offsetY)

// The planes that receive the finished picture, with the frames' pitches.
#define OWN_PAIRS(own) samplePlanes(own[0], own[1], pitchY, pitchC)
#define OWN_PLANAR(own) samplePlanes(own[0], own[1], own[2], pitchY, pitchU, pitchV)
#define OWN_PACKED(own) samplePlanes(own[0], pitchY)

namespace tov {

inline HdrRect rectOf(const int32_t* rect) { return {rect[0], rect[1], rect[2], rect[3]}; }

template <class L, class FrameAt>
MergeInput<L> mergeInput(const KmeExpContext& c, const FrameAt& frame, const int32_t* rect, int height) {
    return {{frame(c.frameOf(kReference)), frame(c.frameOf(kDarkest)), frame(c.frameOf(kBrightest))},
            c.frames.frameWidth,
            height,
            rectOf(rect)};
}

/// What the arguments of a line function say.
struct LineArguments {
    const KmeExpContext& c;
    const int32_t* rect;
    const uint16_t* tables;
    int shift;
    uint16_t* groups;
    const int16_t* corrections;
    std::array<const int16_t*, 3> weights;
    const int16_t* bright;

    const int16_t* line(int i) const { return corrections + i * correctionPitch(c.frames.frameWidth); }
    LightStretch light() const {
        return {0,
                0,
                MergeTables(tables),
                shift,
                c.lumWeightTable,
                {weights[0], weights[1], weights[2], line(0), line(1), {line(2), line(3)}, bright}};
    }
    /// The lists of a band; `only` is 1 or 2 where one frame alone takes part.
    std::array<RunList, 2> runs(int band, int only = 0) const {
        const HdrBandBuffers& b = c.merged.bands[static_cast<size_t>(band)];
        std::array<RunList, 2> all = {
            {{b.runs[0].data(), b.runCounts[0]}, {b.runs[1].data(), b.runCounts[1]}}};
        if (only) all[only == 1 ? 1 : 0].count = 0;
        return all;
    }
    template <class L, class FrameAt>
    RowSource<L> source(int y, const MotionGrids& motion, const FrameAt& frame) const {
        return {y,
                rect[0],
                rect[0] + rect[2],
                {rect[0] + rect[2], rect[1] + rect[3]},
                motion,
                {frame(2), frame(0), frame(1)},
                groups};
    }
};

inline int lastCellRow(const ShotShifts& shifts) { return std::max(shifts.localGridRows - 1, 0); }

/// A row that begins at the rectangle's left edge, from column 0 on.
template <class L>
SampleRow<const uint8_t> backTo0(const SampleRow<const uint8_t>& row, const int32_t* rect) {
    return from<L>(row, -rect[0]);
}

/// A line function's only chroma curve has both kinds behind each other where a layout needs two.
template <class L>
ToneCurves toneCurves(const ShotFusion& fusion, const uint16_t* gain, const uint8_t* luma,
                      const uint8_t* chroma) {
    const bool two = std::is_same_v<L, LPI422H> && !fusion.blendMode;
    return {gain, luma, {two ? chroma + 4096 : chroma, chroma}};
}

/// Calls use(merge) with what mergeRow needs for a row with a tone, in the way that the context's mode and
/// the layout ask for.
template <class L, class Out, class Use>
void withToneMerge(const KmeExpContext& c, int band, int y, int x0, int x1, const MergedRows<uint8_t>& rows,
                   const LightStretch& common, const ToneCurves& curves, const Use& use) {
    if constexpr (kBlends<L>) {
        if (c.fusion.blendMode)
            return withBlendMerge<L, kMergesLevels<L>>(levelFusion<L>(c),
                                                       c.merged.bands[static_cast<size_t>(band)], y, x0, x1,
                                                       rows, common, curves, use);
    }
    use(LightRow<L, Out>{rows, common, {{curves}}});
}

/// A stage that one band merges alone, from its first to its last row.
template <class L>
int32_t mergeWhole(KmeExpContext& c, const MergeInput<L>& in, const HostCallback& host, int span) {
    const KmeBandRange band = {0, in.rect.top, in.rect.top + in.rect.height, 0};
    const Status s = mergeStage(band, LightSources(c), in, {host, c.outcome.progress, span, in.rect.height},
                                kLightRefresh<L>, c.merged);
    if (s == Status::ok) MergedStore<L>(c.merged, band).finish();
    return code(s);
}

/// The same with a tone.
template <class L>
int32_t mergeWholeTone(KmeExpContext& c, const MergeInput<L>& in, const SamplePlanes<uint8_t>& to,
                       const HostCallback& host, Refresh refresh) {
    return code(mergeTone({0, in.rect.top, in.rect.top + in.rect.height, 0}, c, in, to, host, 25, refresh));
}

}  // namespace tov
