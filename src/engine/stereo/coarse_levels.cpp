/*
 * Matches the views again at up to four smaller sizes and blends the path sums found there into
 * those of the working size. The sizes follow from the frame, the scales and the number of
 * disparities. The views are halved step by step, and each chosen size leaves its sums in
 * `levels_`, the largest at index 0. Fusing only reads them, one row at a time, so build has to be
 * done before the first fuseRow. With a method other than 5 there are no levels, and fusing
 * changes nothing.
 */
#include "engine/stereo/coarse_levels.h"

#include <algorithm>
#include <numeric>

#include "base/numeric.h"
#include "engine/postproc/aggregate.h"
#include "engine/postproc/arms.h"
#include "engine/postproc/smooth.h"
#include "engine/stereo/sgm.h"
#include "imgproc/parallel/bands.h"
#include "mat/colour.h"

namespace tov {
namespace {

/// The weights of the full size and of each smaller one, out of their sum.
constexpr int kWeights[4][5] = {{3, 2}, {11, 6, 4}, {43, 22, 12, 8}, {171, 86, 44, 24, 16}};

// An odd last row or column is dropped: 101 columns become 50. Lookups from the full frame
// therefore have to be clamped.
Status halve(QcvParallelPool* pool, const ImageMat& from, ImageMat& to) {
    if (!matTryCreate(to, from.rows / 2, from.cols / 2, from.type)) return Status::noMemory;
    return pyrDownMT(pool, from.plane(), to.plane(), matChannels(from.type));
}

/// The main view in colour and at its own size.
Status toColour(const MatchRun& run, ImageMat& colour) {
    const Plane<const uint8_t> luma = run.in.mainLuma;
    const Plane<const ChromaPair> chroma = run.in.mainChroma;
    if (!matTryCreate(colour, luma.height, luma.width, kU8C3)) return Status::noMemory;
    // Chroma is either as wide as luma or half as wide. For an odd luma size the last pixel can
    // point behind the halved chroma, hence the limits below: of 5 columns over 2, column 4 would
    // ask for 2 and gets 1.
    const int shift = chroma.width == luma.width ? 0 : 1;
    forBands(run.pool, luma.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const ChromaPair* const vu = chroma.row(std::min(y >> shift, chroma.height - 1));
            for (int x = 0; x < luma.width; ++x) {
                const ChromaPair c = vu[std::min(x >> shift, chroma.width - 1)];
                colour.row<Bgr>(y)[x] = yuvPixelToBgr(luma.at(x, y), c.u, c.v);
            }
        }
    });
    return Status::ok;
}

/// Grows the arms, smooths the raw costs over the support regions and leaves the sums of their paths.
Status edgeAwareSgmDriver(const MatchRun& run, const ImageMat& colour, const ImageMat& guide,
                          const CrossArms& arms, CostRows& raw, const CostVolume<uint8_t>& costs,
                          const CostVolume<int16_t>& sums) {
    // The order is fixed: the arms bound the regions that the costs are summed over, and the paths
    // run over those smoothed costs.
    const Region region{guide.cols, guide.rows};
    TOV_TRY(edgeAwarePassMT(run.pool, colour.plane(), arms, region));
    TOV_TRY(crossAggregateRows(run.pool, raw, costs, arms, region));
    SgmPaths paths(costs, guide.plane(), region, costScale(static_cast<CostKind>(run.params.costKind)));
    return sgmAggregateCostsVariantMT2(run.pool, paths, sums, [](int) {});
}

}  // namespace

LevelPlan planLevels(const MatcherParams& params, MatSize frame) {
    // The first level has to be smaller than the picture that is matched anyway. At full scale the
    // reduction is 1 and the first shift 1, half the frame; at scale 0.5 it is 2 and the first
    // shift 2, a quarter.
    const int reduction = truncSat<int>(1 / std::max(params.scaleRows, params.scaleCols));
    LevelPlan plan{0, 1};
    while (plan.firstShift < 15 && 1 << plan.firstShift <= reduction) ++plan.firstShift;
    int side = std::min(frame.width, frame.height) >> plan.firstShift;
    if (side < 1) return plan;
    // As many as the disparities can be halved for, and no picture below about 12 pixels.
    int bySize = side < 25 ? 1 : 2;
    // A side of 240 passes 120 and 60 and stops at 30, which makes 5, later limited to 4: levels
    // of 240, 120, 60 and 30. A side of 60 makes 3, the last of 15.
    for (; side > 49; side /= 2) ++bySize;
    while (plan.count < std::min(bySize, 4) && params.numD >> (4 + plan.count)) ++plan.count;
    // 64 disparities allow three levels, as 64 >> 6 is still 1 and 64 >> 7 is 0. Fewer than 16
    // allow none.
    return plan;
}

Status CoarseLevels::build(const MatchRun& run) {
    const LevelPlan plan = planLevels(run.params, run.frame);
    count_ = run.params.method == 5 ? plan.count : 0;
    if (count_ == 0) return Status::ok;
    ImageMat main, aux, colour;
    // The const is cast away only to fit the type: the input is read for the first halving, then
    // the smaller picture takes its place.
    const auto wrap = [](Plane<const uint8_t> p, ImageMat& to) {
        matWrapData(to, const_cast<uint8_t*>(p.data), p.width, p.height, static_cast<int>(p.pitch), kU8);
    };
    // Halving smooths enough.
    wrap(run.in.mainLuma, main);
    wrap(run.in.auxLuma, aux);
    TOV_TRY(toColour(run, colour));
    // Sizes before the first level are only steps on the way. With firstShift 2 and three levels,
    // shift 1 is passed over and shifts 2, 3 and 4 are matched.
    for (int shift = 1; shift < plan.firstShift + count_; ++shift) {
        for (ImageMat* const m : {&main, &aux, &colour}) {
            ImageMat smaller;
            TOV_TRY(halve(run.pool, *m, smaller));
            *m = std::move(smaller);
        }
        if (shift < plan.firstShift) continue;
        Level& level = levels_[shift - plan.firstShift];
        level.shift = shift;
        TOV_TRY(match(run, main, colour, aux, level));
    }
    return Status::ok;
}

Status CoarseLevels::match(const MatchRun& run, const ImageMat& main, const ImageMat& colour,
                           const ImageMat& aux, Level& level) const {
    const int width = main.cols, height = main.rows, shift = level.shift;
    level.width = width;
    level.height = height;
    // Rounded up, so that no disparity of the full range lacks a coarse one: 100 of them at shift
    // 3 make 13.
    level.dispCount = ((run.params.numD - 1) >> shift) + 1;
    // The coarse range is counted down from its largest disparity. With minD 5, numD 64 and shift
    // 2 that is 17, and 16 disparities begin at 2.
    const int most = (run.params.minD + run.params.numD - 1) >> shift;
    const int64_t pixels = int64_t{width} * height, size = pixels * level.dispCount;

    // One table serves columns and rows, each entry its own index, because a level is matched at
    // its own size without further scaling.
    Buf<int16_t> identity = Buf<int16_t>::alloc(std::max(width, height));
    Buf<uint8_t> costMemory = Buf<uint8_t>::alloc(size), armMemory = Buf<uint8_t>::alloc(4 * pixels);
    level.sums = Buf<int16_t>::alloc(size);
    if (!identity || !costMemory || !armMemory || !level.sums) return Status::noMemory;
    std::iota(identity.begin(), identity.end(), int16_t{0});
    const Region region{width, height};
    const CostVolume<uint8_t> costs{costMemory.data(), level.dispCount, ptrdiff_t{width} * level.dispCount};
    // Keeps the main view's rectangle from ending beyond the smaller aux picture.
    const int left = std::min(run.in.placement.left >> shift, aux.cols - width);
    const int top = std::min(run.in.placement.top >> shift, aux.rows - height);
    const CostInput input{
        main.plane(), aux.plane(), {left, top, left + width, top + height}, identity.data(), identity.data()};
    CostRows raw;
    TOV_TRY(raw.describe(run.pool, input, static_cast<CostKind>(run.params.costKind),
                         most - level.dispCount + 1, level.dispCount, region));

    // The four arms share one block, which like the costs is freed when this level is done. Only
    // the sums stay.
    const auto arm = [&](int i) {
        return Plane<uint8_t>{armMemory.data() + i * pixels, width, height, width};
    };
    return edgeAwareSgmDriver(run, colour, main, {arm(0), arm(1), arm(2), arm(3)}, raw, costs,
                              {level.sums.data(), level.dispCount, costs.pitch});
}

// Each sum becomes the weighted mean of itself and its counterparts in the levels. With three
// levels the weights are 43, 22, 12 and 8, out of 85.
template <class Sum>
void CoarseLevels::fuseRow(const MatchRun& run, int y, const CostVolume<Sum>& sums) const {
    if (count_ == 0) return;
    const int* const weights = kWeights[count_ - 1];
    const auto total = static_cast<float>(std::accumulate(weights, weights + count_ + 1, 0));
    const int numD = run.params.numD;
    for (int x = 0; x < run.work.width; ++x) {
        Sum* const out = sums.at(x, y);
        // Levels are fractions of the frame, not of the working picture, so a pixel is first taken
        // back to its place in the frame.
        const int frameX = run.tables.frameColumn[x], frameY = run.tables.frameRow[y];
        // From the smallest size on: each level takes over what the next smaller ones add up to, for twice as
        // many disparities. Room for one more, as an odd number of them has a last one without a partner.
        int32_t smaller[kMostDisparities + 1] = {}, fused[kMostDisparities + 1];
        for (int k = count_ - 1; k >= 0; --k) {
            const Level& level = levels_[k];
            // In a frame of 101 columns, column 100 would be 50 at shift 1, but that level ends at
            // 49.
            const int column = std::min(frameX >> level.shift, level.width - 1);
            const int row = std::min(frameY >> level.shift, level.height - 1);
            const int16_t* const coarse =
                level.sums.data() + (int64_t{row} * level.width + column) * level.dispCount;
            for (int i = 0; i < level.dispCount; ++i) smaller[i] += weights[k + 1] * coarse[i];
            // Neighbouring levels are one doubling apart. The largest goes on to shift 0, which
            // takes two doublings if its shift is 2.
            for (int shift = level.shift; shift > (k > 0 ? levels_[k - 1].shift : 0); --shift) {
                // Doubling can yield one value too many: 13 at shift 3 become 26, where shift 2
                // has 25. The next step ignores the last.
                const int count = (((numD - 1) >> shift) + 1);
                for (int i = 0; i < count; ++i) fused[2 * i] = fused[2 * i + 1] = smaller[i];
                std::copy_n(fused, 2 * count, smaller);
            }
        }
        // `smaller` has its weights already. With one level, a sum of 100 and a coarse one of 50
        // give (300 + 100) / 5 = 80.
        for (int i = 0; i < numD; ++i)
            out[i] = static_cast<Sum>(static_cast<float>(out[i] * weights[0] + smaller[i]) / total + 0.5f);
    }
}

// The template's body stands only here, so other files can use just these two types of sums.
template void CoarseLevels::fuseRow(const MatchRun&, int, const CostVolume<uint8_t>&) const;
template void CoarseLevels::fuseRow(const MatchRun&, int, const CostVolume<int16_t>&) const;

}  // namespace tov
