// From the arguments of the exported line and band functions to the records of the merge: for the sources
// that define them for a layout.
#pragma once

#include "hdr/merge/bands.h"
#include "hdr/merge/define.h"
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

template <class L, class FrameAt>
MergeInput<L> mergeInput(const KmeExpContext& c, const FrameAt& frame, const int32_t* rect, int height) {
    return {{frame(c.exposures.evLargestIndex), frame(c.exposures.evSmallestIndex),
             frame(c.exposures.evMiddleIndex)},
            {rect[0], rect[1], rect[2], rect[3]},
            height};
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

    const int16_t* line(int i) const { return corrections + i * correctionPitch(c); }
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
                c.shifts.blendConstants[4],
                c.shifts.blendConstants[5],
                motion,
                {frame(0), frame(1), frame(2)},
                groups};
    }
};

inline int lastCellRow(const KmeExpContext& c) { return std::max(c.shifts.localGridRows - 1, 0); }

/// A row that begins at the rectangle's left edge, from column 0 on.
template <class L>
SampleRow<const uint8_t> backTo0(const SampleRow<const uint8_t>& row, const int32_t* rect) {
    return from<L>(row, -rect[0]);
}

/// A line function's only chroma curve has both kinds behind each other where a layout needs two.
template <class L>
ToneCurves toneCurves(const KmeExpContext& c, const uint16_t* gain, const uint8_t* luma,
                      const uint8_t* chroma) {
    const bool two = std::is_same_v<L, LPI422H> && !c.fusion.blendMode;
    return {gain, luma, {two ? chroma + 4096 : chroma, chroma}};
}

/// A stage that one band merges alone, from its first to its last row.
template <class L>
int32_t mergeWhole(KmeExpContext& c, const MergeInput<L>& in, const MergeProgress& progress, int span,
                   Refresh refresh) {
    const KmeBandRange band = {0, in.rect.top, in.rect.top + in.rect.height, 0};
    const Status s = mergeStage(band, c, in, progress, span, in.rect.height, refresh);
    if (s == Status::ok) MergedStore<L>(c, band).finish();
    return code(s);
}

/// The same with a tone.
template <class L>
int32_t mergeWholeTone(KmeExpContext& c, const MergeInput<L>& in, const SamplePlanes<uint8_t>& to,
                       const MergeProgress& progress, Refresh refresh) {
    return code(
        mergeTone({0, in.rect.top, in.rect.top + in.rect.height, 0}, c, in, to, progress, 25, refresh));
}

/// What both bands of a stage hold back.
template <class L>
void finishBands(KmeExpContext& c, const int32_t* rect) {
    const int top = rect[1], split = c.extent.toneSplitRow, end = top + rect[3];
    MergedStore<L>(c, {0, top, top + split, 0}).finish();
    MergedStore<L>(c, {1, top + split, end, split}).finish();
}

}  // namespace tov
