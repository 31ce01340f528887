/*
 * Prepares a pair for matching and turns the winners into the result. Preparation comes first, as
 * index tables, spans, row offsets and smoothed views are what the cost, volume and support
 * methods work on. Whether the region has row spans decides both the layout of a volume and the
 * routine that fills it, so the region must not change in between. Finishing comes last: it cleans
 * the disparities, measures their range and only then writes the maps that depend on this range.
 */
#include "engine/stereo/match_run.h"

#include <algorithm>

#include "engine/postproc/arms.h"
#include "engine/postproc/fill_runs.h"
#include "engine/postproc/histogram.h"
#include "engine/postproc/region_mean.h"
#include "engine/postproc/smooth.h"
#include "engine/postproc/spans.h"
#include "engine/stereo/match_outputs.h"

namespace tov {
namespace {

/// The pair as the costs see it, and the main view at the working size.
Status convertInputPair(MatchRun& run) {
    const MatchingStageInput& in = run.in;
    run.main = in.mainLuma;
    run.aux = in.auxLuma;
    // Blocks smooth by themselves, and ask for no colours.
    if (run.params.method == 1) return Status::ok;
    // Redirects the view to its smoothed copy. The copy belongs to the run, so the view stays
    // valid after this function returns.
    const auto smooth = [&](Plane<const uint8_t>& view, ImageMat& to) {
        if (!matTryCreate(to, view.height, view.width, kU8)) return Status::noMemory;
        TOV_TRY(boxMean3x3MT(run.pool, view, to.plane()));
        view = to.plane();
        return Status::ok;
    };
    // The main view is smoothed before the colours are picked below, so gray and colour start from
    // the smoothed luma.
    TOV_TRY(smooth(run.main, run.mainSmooth));
    // Smoothing both views would leave too little of a noisy pair to tell pixels apart.
    const bool noisy = in.lowLightMode && !run.region.rowSpans && run.params.method != 2;
    if (!noisy) TOV_TRY(smooth(run.aux, run.auxSmooth));
    if (!matTryCreate(run.colour, run.work.height, run.work.width, kU8C3) ||
        !matTryCreate(run.gray, run.work.height, run.work.width, kU8))
        return Status::noMemory;
    // The chroma is either as wide as the luma or half as wide, which was checked before the run
    // began, so comparing the widths is enough.
    const auto pick = in.mainChroma.width == run.frame.width ? yuv899ToRgbMT : yuvToRgbMT;
    pick(run.pool, run.main, in.mainChroma, run.tables, run.gray.plane(), run.colour.plane<Bgr>());
    // The picture is black beyond its spans, as frames at any angle are beyond their corners.
    for (int y = 0; run.region.rowSpans && y < run.work.height; ++y) {
        const Range span = run.region.span(y);
        std::fill_n(run.gray.row(y), span.begin, uint8_t{0});
        std::fill(run.gray.row(y) + span.end, run.gray.row(y) + run.work.width, uint8_t{0});
    }
    return Status::ok;
}

/// The range that the found disparities span, with room for the next frame's.
void proposeRange(const MatcherParams& params, int smallest, int largest, MatchingStageOutput& result) {
    // The shift rounds down for negative values too: -1 sixteenth belongs to pixel -1.
    const int low = smallest >> 4, high = largest >> 4;
    // From 15 pixels (240 sixteenths) on, nothing below 0 is needed. A smallest disparity of -2
    // pixels gives 15 + 2 = 17.
    int below = smallest >= 240 ? 0 : std::min(15 - low, 60);
    // The proposal never starts below the range just searched: with minD -16, the 17 become 16.
    below = std::min(below, -params.minD);
    const int sum = below + high;
    // Rounds up to a multiple of 8 and adds 8 more. With 16 below and a largest disparity of 40,
    // the sum is 56 and the range 63 / 8 * 8 + 8 = 64; a sum of 57 gives 72.
    const int range = sum < 9 ? 16 : std::min((sum + 7) / 8 * 8 + 8, 128);
    result.nextMinD = -below;
    result.nextNumD = std::min(range, params.numD);
}

}  // namespace

// The tables come first, because rescaling the spans and picking the colours both read them.
Status MatchRun::prepare() {
    TOV_TRY(buildResampleIndexTables(frame, work, tables));
    region = {work.width, work.height};
    // Methods 4 and 5 leave the region without spans here, and later steps ask the region and not
    // the input.
    if (in.rowSpans && in.columnSpans && params.method <= 3) {
        region.rowSpans = in.rowSpans;
        region.colSpans = in.columnSpans;
        // At equal sizes the region points straight at the caller's spans, which have to outlive
        // the run.
        if (work.width != frame.width || work.height != frame.height) {
            TOV_TRY(rescaleRowSpans(pool, in.rowSpans, tables, work, workRowSpans, workColumnSpans));
            region.rowSpans = workRowSpans.data();
            region.colSpans = workColumnSpans.data();
        }
    }

    // No phone has room for costs beyond this, and packed ones count their elements in 32 bits.
    if (params.method != 1 && volumeSize() > INT32_MAX) return Status::noMemory;
    if (region.rowSpans) {
        // volume() hands out a pointer to these offsets, so they must be in place before a volume
        // is described.
        rowCostOffsets = Buf<int32_t>::alloc(work.height);
        if (!rowCostOffsets) return Status::noMemory;
        packVolumeRows(work.height, region.rowSpans, params.numD, rowCostOffsets.data());
    }

    if (!matTryCreate(texture, work.height, work.width, kU8)) return Status::noMemory;
    return convertInputPair(*this);
}

Status MatchRun::makeWinners() {
    bool made = matTryCreate(uniquenessQ14, work.height, work.width, kU16) &&
                matTryCreate(disparityChecked, work.height, work.width, kS16) &&
                matTryCreate(disparityRaw, work.height, work.width, kS16);
    // Method 1 gets no map of the right view, so nothing may read disparityRight there.
    if (params.method != 1) made = made && matTryCreate(disparityRight, work.height, work.width, kS16);
    return made ? Status::ok : Status::noMemory;
}

Status MatchRun::costs(CostRows& rows) const {
    return rows.describe(pool, costInput(), static_cast<CostKind>(params.costKind), params.minD, params.numD,
                         region);
}

Status MatchRun::costs(const CostVolume<uint8_t>& volume) const {
    // The same test as in volume(): a packed volume needs the routine for spans, a full one the
    // other.
    const auto fill = region.rowSpans ? matchCostSpansDriver : matchCostFullDriver;
    return fill(pool, costInput(), static_cast<CostKind>(params.costKind), params.minD, region, volume);
}

CostInput MatchRun::costInput() const {
    // At any angle, codes count as flat beyond the auxiliary view. Gradients go on mirrored, as flat ones
    // would fit every smooth place, and codes that are compared together with gradients do as well.
    const auto kind = static_cast<CostKind>(params.costKind);
    const bool gradients = kind == CostKind::gradient || kind == CostKind::gradientCensus;
    // The tables lead to positions in the frame, so the spans passed along are the frame's and not
    // the rescaled ones of the region.
    return {main,
            aux,
            in.placement,
            tables.frameRow.data(),
            tables.frameColumn.data(),
            region.rowSpans ? in.rowSpans : nullptr,
            !region.rowSpans || gradients};
}

// The product is taken in 64 bits, as it can exceed 32: 5000 x 4000 pixels with 128 disparities
// make 2,560,000,000 elements. prepare() relies on this to refuse such sizes.
int64_t MatchRun::volumeSize() const { return spanPixelCount(region) * params.numD; }

Status MatchRun::makeArms(Buf<uint8_t>& data, CrossArms& arms) const {
    const int64_t size = int64_t{work.width} * work.height;
    // One zeroed block holds all four planes, one after the other with a pitch equal to the width.
    // The arms only point into it, so `data` must outlive them.
    data = Buf<uint8_t>::zeroed(4 * size);
    if (!data) return Status::noMemory;
    const auto plane = [&](int i) {
        return Plane<uint8_t>{data.data() + i * size, work.width, work.height, work.width};
    };
    arms = {plane(0), plane(1), plane(2), plane(3)};
    return Status::ok;
}

Status MatchRun::support(Buf<uint8_t>& data, CrossArms& arms) {
    TOV_TRY(makeArms(data, arms));
    TOV_TRY(edgeAwarePassMT(pool, colour.plane(), arms, region));
    // Only the arms need the colours. Releasing them here means that this method can run just once
    // after prepare().
    matRelease(colour);
    return dispPrepassDriver(pool, gray.plane(), arms, texture.plane(), region);
}

Status MatchRun::finish(MatchingStageOutput& result) {
    const Plane<int16_t> disparity = disparityChecked.plane<int16_t>();
    // A failure of the clean-up is kept and returned at the end, so the maps are still written.
    Status cleaned = Status::ok;
    if (in.pointCount > 0) {
        Buf<PointMatch> points = Buf<PointMatch>::alloc(in.pointCount);
        if (!points) return Status::noMemory;
        // The clean-up gets its own copy of the points, and the caller's list stays as it is.
        std::copy_n(in.points, in.pointCount, points.data());
        PostProcessRule rule;
        rule.priorMin = in.minDisparityHint;
        rule.priorMax = in.maxDisparityHint;
        const bool byBrightness = params.method == 1 || (params.method == 2 && !region.rowSpans);
        rule.pointCostKind = byBrightness ? 1 : 2;
        cleaned = disparityPostProcess(pool, disparity, region,
                                       {in.mainLuma, region.rowSpans ? in.rowSpans : nullptr,
                                        tables.workRow.data(), tables.workColumn.data()},
                                       points.data(), in.pointCount, params.minD, params.numD, rule);
    }
    int smallest, largest;
    disparityMinMax(pool, disparity, region, params.minD, &smallest, &largest);
    // Without any valid disparity the smallest exceeds the largest; both become 0, as the result
    // promises.
    if (smallest > largest) smallest = largest = 0;
    // The raw map is held to the range of the checked one, since both are written with the same
    // 8-bit scale.
    invalidateOutOfRangeMT(pool, disparityRaw.plane<int16_t>(), region, params.minD, smallest, largest);
    // Gaps are filled after the range is measured, so filled values have no influence on it.
    if (params.method >= 3)
        fillInvalidRunsMT(pool, disparity, uniquenessQ14.plane<uint16_t>(), region, params.minD, 8192,
                          params.scaleCols);
    // Must come before the maps are written, because their 8-bit levels are computed from nextMinD
    // and nextNumD.
    proposeRange(params, smallest, largest, result);
    result.dispMin = smallest;
    result.dispMax = largest;

    const FoundMaps found{disparityChecked.plane<int16_t>(), disparityRaw.plane<int16_t>(),
                          uniquenessQ14.plane<uint16_t>(), texture.plane(), params.minD};
    // Spans of the frame's size, but only if the region was matched with spans.
    const Region whole{frame.width, frame.height, region.rowSpans ? in.rowSpans : nullptr};
    TOV_TRY(writeMatchOutputs(pool, found, tables, whole, result));
    return cleaned;
}

}  // namespace tov
