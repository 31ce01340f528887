// From the arguments of the exported line and band functions to the records of the merge: for the sources
// that define them for a layout.
#pragma once

#include "hdr/merge/bands.h"
#include "tovalin/hdr_merge.h"

#define DEFINE(signature, ...) signature(__VA_ARGS__)
#define ROWS_OF(way, rows) way##_##rows
#define FRAMES(rows) ROWS_OF(FRAMES, rows)
#define REFERENCE(rows) ROWS_OF(REFERENCE, rows)
#define TO(rows) ROWS_OF(TO, rows)
#define BAND_FRAMES(rows) ROWS_OF(BAND_FRAMES, rows)
#define OWN_PLANES(rows) ROWS_OF(OWN_PLANES, rows)

#define TO_PAIRS                 \
    {                            \
        outY, { outC, outC + 1 } \
    }
#define TO_PLANAR            \
    {                        \
        outY, { outU, outV } \
    }
#define TO_PACKED                 \
    {                             \
        out, { out + 1, out + 3 } \
    }

// Planes of the three frames, and the reference's row from column 0 on.
#define FRAMES_PAIRS                                            \
    {                                                           \
        planePairs(planesY[0], planesC[0], pitchY, pitchC),     \
            planePairs(planesY[1], planesC[1], pitchY, pitchC), \
            planePairs(planesY[2], planesC[2], pitchY, pitchC)  \
    }
#define FRAMES_PLANAR                                                                                    \
    {                                                                                                    \
        FramePlanes{{planesY[0], {planesU[0], planesV[0]}}, pitchY, {pitchU, pitchV}},                   \
            FramePlanes{{planesY[1], {planesU[1], planesV[1]}}, pitchY, {pitchU, pitchV}}, FramePlanes { \
            {planesY[2], {planesU[2], planesV[2]}}, pitchY, { pitchU, pitchV }                           \
        }                                                                                                \
    }
#define FRAMES_PACKED \
    { planePacked(planes[0], pitch), planePacked(planes[1], pitch), planePacked(planes[2], pitch) }
#define REFERENCE_PAIRS planePairs(planesY[2] + offsetY, planesC[2] + offsetC, 0, 0).first
#define REFERENCE_PLANAR                                                     \
    SampleRow<const uint8_t> {                                               \
        planesY[2] + offsetY, { planesU[2] + offsetU, planesV[2] + offsetV } \
    }
#define REFERENCE_PACKED planePacked(planes[2] + offset, 0).first

// One frame of those that a band gets, by its index.
#define BAND_FRAMES_PAIRS [&](int i) { return planePairs(planesY[i], planesC[i], pitchY, pitchC); }
#define BAND_FRAMES_PLANAR \
    [&](int i) { return FramePlanes{{planesY[i], {planesU[i], planesV[i]}}, pitchY, {pitchU, pitchV}}; }
#define BAND_FRAMES_PACKED [&](int i) { return planePacked(planesY[i], pitchY); }

// The planes that receive the finished picture, with the frames' pitches.
#define OWN_PLANES_PAIRS                                                              \
    {                                                                                 \
        {own[0], {own[1], own[1] ? own[1] + 1 : nullptr}}, pitchY, { pitchC, pitchC } \
    }
#define OWN_PLANES_PLANAR                                      \
    {                                                          \
        {own[0], {own[1], own[2]}}, pitchY, { pitchU, pitchV } \
    }
#define OWN_PLANES_PACKED                                                                                    \
    {                                                                                                        \
        {own[0], {own[0] ? own[0] + 1 : nullptr, own[0] ? own[0] + 3 : nullptr}}, pitchY, { pitchY, pitchY } \
    }

namespace tov {

inline FramePlanes planePairs(const uint8_t* luma, const uint8_t* chroma, int pitchY, int pitchC) {
    return {{luma, {chroma, chroma + 1}}, pitchY, {pitchC, pitchC}};
}
inline FramePlanes planePacked(const uint8_t* plane, int pitch) {
    return {{plane, {plane + 1, plane + 3}}, pitch, {pitch, pitch}};
}

template <class L, class FrameAt>
MergeInput<L> mergeInput(const KmeExpContext& c, const FrameAt& frame, const int32_t* rect, int height) {
    return {{frame(c.evLargestIndex), frame(c.evSmallestIndex), frame(c.evMiddleIndex)},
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
        const HdrBandBuffers& b = c.bands[static_cast<size_t>(band)];
        std::array<RunList, 2> all = {
            {{b.runs[0].data(), b.runCounts[0]}, {b.runs[1].data(), b.runCounts[1]}}};
        if (only) all[only == 1 ? 1 : 0].count = 0;
        return all;
    }
    template <class L>
    RowSource<L> source(int y, const MotionGrids& motion, const std::array<FramePlanes, 3>& frames) const {
        return {y,
                rect[0],
                rect[0] + rect[2],
                {rect[0] + rect[2], rect[1] + rect[3]},
                c.blendConstants[4],
                c.blendConstants[5],
                motion,
                frames,
                groups};
    }
};

inline int lastCellRow(const KmeExpContext& c) { return std::max(c.localGridRows - 1, 0); }

/// A row that begins at the rectangle's left edge, from column 0 on.
template <class L>
SampleRow<const uint8_t> backTo0(const SampleRow<const uint8_t>& row, const int32_t* rect) {
    return from<L>(row, -rect[0]);
}

/// A line function's only chroma curve has both kinds behind each other where a layout needs two.
template <class L>
ToneCurves toneCurves(const KmeExpContext& c, const uint16_t* gain, const uint8_t* luma,
                      const uint8_t* chroma) {
    const bool two = std::is_same_v<L, LPI422H> && !c.blendMode;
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
    const int top = rect[1], split = c.toneSplitRow, end = top + rect[3];
    MergedStore<L>(c, {0, top, top + split, 0}).finish();
    MergedStore<L>(c, {1, top + split, end, split}).finish();
}

}  // namespace tov
