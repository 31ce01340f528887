#include "engine/stereo/match_run.h"

#include <algorithm>

#include "base/numeric.h"
#include "engine/mat/colour.h"
#include "engine/mat/map_pixels.h"
#include "engine/postproc/arms.h"
#include "engine/postproc/fill_runs.h"
#include "engine/postproc/histogram.h"
#include "engine/postproc/region_mean.h"
#include "engine/postproc/smooth.h"
#include "engine/postproc/spans.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// For each of `from` positions the nearest of `to`.
bool fillTable(Buf<int16_t>& table, int from, int to) {
    table = Buf<int16_t>::alloc(from);
    if (!table) return false;
    const float ratio = static_cast<float>(to) / static_cast<float>(from);
    for (int i = 0; i < from; ++i)
        table[i] =
            static_cast<int16_t>(std::min(static_cast<int>(ratio * static_cast<float>(i) + 0.5f), to - 1));
    return true;
}

/// The frame's spans at the working size, so that those of rows and of columns describe the same region.
Status rescaleRowSpans(QcvParallelPool* pool, const RowSpan* frameSpans, const IndexTables& t, MatSize work,
                       Buf<RowSpan>& rows, Buf<ColumnSpan>& columns) {
    rows = Buf<RowSpan>::alloc(work.height);
    columns = Buf<ColumnSpan>::alloc(work.width);
    ImageMat mask;
    if (!rows || !columns || !matTryCreate(mask, work.height, work.width, kU8)) return Status::noMemory;
    for (int y = 0; y < work.height; ++y) {
        const RowSpan span = frameSpans[t.frameRow[y]];
        for (int x = 0; x < work.width; ++x) {
            const int column = t.frameColumn[x];
            mask.row(y)[x] = span.x_begin <= column && column < span.x_end ? 255 : 0;
        }
    }
    columnSpanScan(pool, mask.plane(), columns.data());
    for (int x = 0; x < work.width; ++x)
        for (int y = columns[x].y_begin; y < columns[x].y_end; ++y)
            if (y >= 0) mask.row(y)[x] = 255;
    maskRowSpans(pool, mask.plane(), rows.data());
    return Status::ok;
}

/// Picks the pixels of the smoothed main view that the working size keeps, in gray and in colour.
void yuvToRgbMT(QcvParallelPool* pool, MatchRun& run) {
    const Plane<const ChromaPair> chroma = run.in.mainChroma;
    const int shift = chroma.width == run.frame.width ? 0 : 1;
    forBands(pool, run.work.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const int frameY = run.tables.frameRow[y];
            const uint8_t* const luma = run.mainSmooth.row(frameY);
            const ChromaPair* const vu = chroma.row(std::min(frameY >> shift, chroma.height - 1));
            uint8_t* const gray = run.gray.row(y);
            Bgr* const colour = run.colour.row<Bgr>(y);
            for (int x = 0; x < run.work.width; ++x) {
                const int frameX = run.tables.frameColumn[x];
                const ChromaPair c = vu[std::min(frameX >> shift, chroma.width - 1)];
                gray[x] = luma[frameX];
                colour[x] = yuvPixelToBgr(luma[frameX], c.u, c.v);
            }
        }
    });
}

/// 8-bit values for disparities from `minD` on: 255 for the farthest down to 1 for the nearest.
class Levels {
  public:
    Levels(int minD, int numD) : base_(minD * 16) {
        for (int i = 0; i < kCount; ++i) {
            const int steps = (i * 255 + numD * 8) / (numD * 16);
            table_[i] = static_cast<uint8_t>(255 - std::min(steps, 254));
        }
    }
    uint8_t operator()(int disparity) const { return table_[clampTo(disparity - base_, 0, kCount - 1)]; }

  private:
    static constexpr int kCount = 16 * kMostDisparities;
    int base_;
    uint8_t table_[kCount];
};

/// The range that the found disparities span, with room for the next frame's.
void proposeRange(const MatcherParams& params, int smallest, int largest, MatchingStageOutput& result) {
    const int low = smallest >> 4, high = largest >> 4;
    int below = smallest >= 240 ? 0 : std::min(15 - low, 60);
    below = std::min(below, -params.minD);
    const int sum = below + high;
    const int range = sum < 9 ? 16 : std::min((sum + 7) / 8 * 8 + 8, 128);
    result.minD = -below;
    result.numD = std::min(range, params.numD);
}

}  // namespace

Status IndexTables::build(MatSize frame, MatSize work) {
    const bool all =
        fillTable(workRow, frame.height, work.height) && fillTable(workColumn, frame.width, work.width) &&
        fillTable(frameRow, work.height, frame.height) && fillTable(frameColumn, work.width, frame.width);
    return all ? Status::ok : Status::noMemory;
}

Status MatchRun::prepare() {
    TOV_TRY(tables.build(frame, work));
    region = {work.width, work.height};
    if (in.rowSpans && in.columnSpans && params.method <= 3) {
        region.rowSpans = in.rowSpans;
        region.colSpans = in.columnSpans;
        if (work.width != frame.width || work.height != frame.height) {
            TOV_TRY(rescaleRowSpans(pool, in.rowSpans, tables, work, workRowSpans, workColumnSpans));
            region.rowSpans = workRowSpans.data();
            region.colSpans = workColumnSpans.data();
        }
    }

    // No phone has room for costs beyond this, and packed ones count their elements in 32 bits.
    if (params.method != 1 && volumeSize() > INT32_MAX) return Status::noMemory;

    const Plane<const uint8_t> aux = in.auxLuma;
    bool made = matTryCreate(mainSmooth, frame.height, frame.width, kU8) &&
                matTryCreate(auxSmooth, aux.height, aux.width, kU8) &&
                matTryCreate(colour, work.height, work.width, kU8C3) &&
                matTryCreate(gray, work.height, work.width, kU8) &&
                matTryCreate(texture, work.height, work.width, kU8) &&
                matTryCreate(uniquenessQ14, work.height, work.width, kU16);
    for (ImageMat* m : {&disparityChecked, &disparityRaw, &disparityRight})
        made = made && matTryCreate(*m, work.height, work.width, kS16);
    if (!made) return Status::noMemory;

    const auto take = [&](Plane<const uint8_t> luma, Plane<uint8_t> out, bool smooth) {
        if (smooth) return boxMean3x3MT(pool, luma, out);
        copyPlane<uint8_t>(pool, luma, out);
        return Status::ok;
    };
    // Blocks smooth by themselves. Smoothing both views would leave too little of a noisy pair to tell pixels
    // apart.
    const bool noisy = in.lowLightMode && !region.rowSpans && params.method != 2;
    TOV_TRY(take(in.mainLuma, mainSmooth.plane(), params.method != 1));
    TOV_TRY(take(aux, auxSmooth.plane(), params.method != 1 && !noisy));
    yuvToRgbMT(pool, *this);
    return Status::ok;
}

Status MatchRun::costs(Buf<uint8_t>& data, Buf<int32_t>& rowOffsets, CostVolume<uint8_t>& volume) {
    volume = {nullptr, params.numD, ptrdiff_t{work.width} * params.numD};
    if (region.rowSpans) {
        rowOffsets = Buf<int32_t>::alloc(work.height);
        if (!rowOffsets) return Status::noMemory;
        packVolumeRows(work.height, region.rowSpans, params.numD, rowOffsets.data());
        volume.rowOffsets = rowOffsets.data();
        volume.rowSpans = region.rowSpans;
    }
    data = Buf<uint8_t>::alloc(volumeSize());
    if (!data) return Status::noMemory;
    volume.data = data.data();
    const auto kind = static_cast<CostKind>(params.costKind);
    // At any angle, codes count as flat beyond the auxiliary view, and so does what blocks compare. Single
    // gradients go on mirrored: flat ones would fit every smooth place.
    const bool compared = kind == CostKind::gradient || kind == CostKind::gradientCensus;
    const CostInput input{mainSmooth.plane(),
                          auxSmooth.plane(),
                          in.placement,
                          tables.frameRow.data(),
                          tables.frameColumn.data(),
                          region.rowSpans ? in.rowSpans : nullptr,
                          !region.rowSpans || (compared && params.method != 1)};
    return matchCosts(pool, input, kind, params.minD, region, volume);
}

int64_t MatchRun::volumeSize() const {
    const int64_t pixels =
        region.rowSpans ? spanWorkTotal(work.height, region.rowSpans) : int64_t{work.width} * work.height;
    return pixels * params.numD;
}

Status MatchRun::makeArms(Buf<uint8_t>& data, CrossArms& arms) const {
    const int64_t size = int64_t{work.width} * work.height;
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
    TOV_TRY(edgeAwarePassMT(pool, memory, colour.plane(), arms, region));
    return dispPrepassDriver(pool, memory, gray.plane(), arms, texture.plane(), region);
}

Status MatchRun::finish(MatchingStageOutput& result) {
    const Plane<int16_t> disparity = disparityChecked.plane<int16_t>();
    Status cleaned = Status::ok;
    if (in.pointCount > 0) {
        Buf<PointMatch> points = Buf<PointMatch>::alloc(in.pointCount);
        if (!points) return Status::noMemory;
        std::copy_n(in.points, in.pointCount, points.data());
        PostProcessRule rule;
        rule.priorMin = in.minDisparityHint;
        rule.priorMax = in.maxDisparityHint;
        const bool byBrightness = params.method == 1 || (params.method == 2 && !region.rowSpans);
        rule.pointCostKind = byBrightness ? 1 : 2;
        cleaned = disparityPostProcess(pool, memory, disparity, region,
                                       {mainSmooth.plane(), region.rowSpans ? in.rowSpans : nullptr,
                                        tables.workRow.data(), tables.workColumn.data()},
                                       points.data(), in.pointCount, params.minD, params.numD, rule);
    }
    int smallest, largest;
    disparityMinMax(disparity, region, params.minD, &smallest, &largest);
    if (smallest > largest) smallest = largest = 0;
    invalidateOutOfRangeMT(pool, disparityRaw.plane<int16_t>(), region, params.minD, smallest, largest);
    if (params.method >= 3)
        fillInvalidRunsMT(pool, disparity, uniquenessQ14.plane<uint16_t>(), region, params.minD, 8192,
                          params.scaleCols);
    proposeRange(params, smallest, largest, result);
    result.dispMin = smallest;
    result.dispMax = largest;

    if (!matTryCreate(result.disparity, frame.height, frame.width, kU8) ||
        !matTryCreate(result.second, frame.height, frame.width, kU8) ||
        !matTryCreate(result.texture, frame.height, frame.width, kU8) ||
        !matTryCreate(result.confidence, frame.height, frame.width, kS32))
        return Status::noMemory;
    const Levels levels(result.minD, result.numD);
    const int unusable = params.minD * 16;
    forBands(pool, frame.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const int from = tables.workRow[y];
            const int16_t* const best = disparityChecked.row<int16_t>(from);
            const int16_t* const other = disparityRaw.row<int16_t>(from);
            const uint16_t* const certainty = uniquenessQ14.row<uint16_t>(from);
            const uint8_t* const structure = texture.row(from);
            uint8_t *const disparityOut = result.disparity.row(y), *const secondOut = result.second.row(y);
            uint8_t* const textureOut = result.texture.row(y);
            auto* const confidenceOut = result.confidence.row<uint32_t>(y);
            const Range span = region.rowSpans ? Region{frame.width, frame.height, in.rowSpans}.span(y)
                                               : Range{0, frame.width};
            for (int x = 0; x < frame.width; ++x) {
                const int at = tables.workColumn[x];
                const bool valid = span.contains(x), found = valid && best[at] > unusable;
                disparityOut[x] = found ? levels(best[at]) : uint8_t{0};
                confidenceOut[x] = found ? certainty[at] : 0;
                secondOut[x] = valid && other[at] > unusable ? levels(other[at]) : uint8_t{0};
                textureOut[x] = valid ? structure[at] : uint8_t{0};
            }
        }
    });
    return cleaned;
}

}  // namespace tov
