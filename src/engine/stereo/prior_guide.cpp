/*
 * Lets the map of a depth camera steer the matching of method 4. Building brings the depth and the
 * masks and weights derived from it to the frame's size. The weighting then blends a penalty for
 * leaving the predicted disparity into the costs, before winners are chosen. Afterwards the found
 * disparities are compared with the depth to correct the offset between them, which collapsing
 * flat scenes uses, while refinement works from the prior itself. Costs and texture are addressed
 * by working pixels, the depth planes by frame pixels, so each access to both goes through the
 * index tables.
 */
#include "engine/stereo/prior_guide.h"

#include <algorithm>
#include <cmath>

#include "base/numeric.h"
#include "engine/stereo/prior_planes.h"
#include "engine/stereo/prior_refine.h"
#include "imgproc/parallel/bands.h"
#include "mat/resize.h"

namespace tov {
namespace {

constexpr int kEdge = 20;  // squared step of a depth edge
constexpr int kFlat = 4;   // the most texture at which depth has a say

/// What disparities cost by their distance from the one that a depth predicts.
class Penalties {
  public:
    Penalties(const MatcherPriorRecord& prior, const MatcherParams& params) {
        const int last = params.numD - 1;
        for (int k = 0; k <= last; ++k) {
            // With numD at most 128, `last` is at most 127 and the indices run from 0 to 254,
            // which is why the table has 255 entries.
            around_[last + k] = around_[last - k] = static_cast<uint8_t>(penaltyAt(k) + 0.5f);
        }
        // Depth 0 means no measurement. It would divide by zero here, and the weighting skips such
        // pixels before asking for their penalties.
        for (int depth = 1; depth < 256; ++depth) {
            const float predicted = prior.depthOffset + prior.depthScale / static_cast<float>(depth);
            // Rounded, then held to the searched range. With offset 2, scale 1000, depth 50 and
            // minD -4, the prediction is 22 and the index 26. The clamp also keeps the window that
            // of() returns inside the table, as it reads `last` entries further.
            const int fromMin = truncSat<int>(predicted - static_cast<float>(params.minD) + 0.5f);
            first_[depth] = static_cast<uint8_t>(clampTo(fromMin, 0, last));
        }
    }
    /// One for each cost of a pixel.
    const uint8_t* of(int depth) const { return around_ + first_[depth]; }

  private:
    uint8_t around_[255];  // rising from its middle to both sides
    uint8_t first_[256] = {};
};

/// To the frame's size.
Status secondPlaneResize(const MatchRun& run, const MatcherPriorRecord& prior, ImageMat& secondWork) {
    if (!matTryCreate(secondWork, run.frame.height, run.frame.width, kU8)) return Status::noMemory;
    return resizeBilinear(run.pool, prior.secondPlane, secondWork.plane());
}

}  // namespace

Status PriorGuide::build(const MatchRun& run) {
    const MatcherPriorRecord* const prior = run.in.prior;
    // Having nothing to guide is no error: method 4 then runs without it.
    if (!prior || run.params.method != 4) return Status::ok;
    // Nearest positions keep zeros and depth edges as they are, where interpolation would invent
    // depths between two surfaces.
    const auto fit = [&](Plane<const uint8_t> plane, ImageMat& out) {
        if (!matTryCreate(out, run.frame.height, run.frame.width, kU8)) return Status::noMemory;
        resizeNearest8(run.pool, plane, out.plane());
        return Status::ok;
    };
    ImageMat depth;
    TOV_TRY(fit(prior->depthPlane, depth));
    TOV_TRY(priorEdgeMask(run.pool, depth.plane(), kEdge, depthEdgeMask_));
    const Plane<const uint8_t> luma = run.in.mainLuma;
    ImageMat guide;
    // Wraps the luma without copying it, hence the const_cast; anything written to `guide` would
    // end up in the caller's frame.
    matWrapData(guide, const_cast<uint8_t*>(luma.data), luma.width, luma.height, static_cast<int>(luma.pitch),
                kU8);
    TOV_TRY(priorSmoothnessWeight(run.pool, depth.plane(), guide, weight_));
    // Without a second plane usable_ stays empty, and the weighting leaves out that test.
    if (prior->secondPlane) {
        ImageMat secondWork, confidenceWork;
        TOV_TRY(secondPlaneResize(run, *prior, secondWork));
        TOV_TRY(fit(prior->confidencePlane, confidenceWork));
        TOV_TRY(secondMapOcclusionMask(run.pool, depth.plane(), secondWork.plane(), confidenceWork.plane(),
                                       usable_));
    }
    depthWork_ = depth;
    offset_ = prior->depthOffset;
    return Status::ok;
}

// Changes the costs in place, so it must run once, after they are filled and after support() has
// made the texture map.
void PriorGuide::disparityWeightBanded(const MatchRun& run, const CostVolume<uint8_t>& costs) const {
    if (!active()) return;
    const int numD = run.params.numD;
    const Penalties penalties(*run.in.prior, run.params);
    forBands(run.pool, run.work.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const int row = run.tables.frameRow[y];
            for (int x = 0; x < run.work.width; ++x) {
                const int column = run.tables.frameColumn[x];
                // Costs stay untouched where the picture has enough texture of its own, where
                // depth is missing or at an edge, and where the second map does not fully confirm
                // it.
                if (run.texture.row(y)[x] > kFlat || !depthWork_.row(row)[column] ||
                    depthEdgeMask_.row(row)[column] || (!usable_.empty() && usable_.row(row)[column] < 255)) {
                    continue;
                }
                const int w = weight_.row(row)[column];
                const uint8_t* const penalty = penalties.of(depthWork_.row(row)[column]);
                uint8_t* const cost = costs.at(x, y);
                for (int i = 0; i < numD; ++i) {
                    // The weights add up to 255, so t is at most 255 * 255 + 128 = 65153 and fits
                    // 16 bits. Cost 40, penalty 200 and w 51 give t = 18488 and the new cost 72.
                    const auto t = static_cast<uint16_t>(cost[i] * (255 - w) + penalty[i] * w + 128);
                    cost[i] = static_cast<uint8_t>((t + (t >> 8)) >> 8);  // rounded t / 255
                }
            }
        }
    });
}

// Measures how far the found disparities lie from scale / depth on average and moves the offset
// towards that. Returns whether the offset was more than 2 pixels out.
bool PriorGuide::disparityMaskMean(const MatchRun& run) {
    if (!active()) return false;
    int64_t found = 0, count = 0, countOf[256] = {};
    const int unusable = run.params.minD * 16;
    for (int y = 0; y < run.frame.height; ++y) {
        const int16_t* const disparity = run.disparityChecked.row<int16_t>(run.tables.workRow[y]);
        for (int x = 0; x < run.frame.width; ++x) {
            const int d = disparity[run.tables.workColumn[x]], depth = depthWork_.row(y)[x];
            if (d < unusable || !depth || depthEdgeMask_.row(y)[x]) continue;
            found += d >> 4;
            // Counting the depths turns one division per pixel into at most 255 for the whole
            // frame.
            ++countOf[depth];
            ++count;
        }
    }
    // Nothing to compare: the offset stays, and the answer is the same as for one that is far out.
    if (count == 0) return true;
    double predicted = 0;
    for (int depth = 1; depth < 256; ++depth)
        predicted += static_cast<double>(countOf[depth]) * run.in.prior->depthScale / depth;
    const auto mean =
        static_cast<float>((static_cast<double>(found) - predicted) / static_cast<double>(count));
    const float difference = mean - offset_;
    // Moves by whole pixels only. A mean of 7.6 against an offset of 5 differs by 2.6, so the
    // offset becomes 7 and the result is true.
    offset_ += std::trunc(difference);
    return std::fabs(difference) > 2;
}

Status PriorGuide::refine(MatchRun& run) const {
    if (!active()) return Status::ok;
    const PriorPlanes planes{depthWork_.plane(), depthEdgeMask_.plane()};
    // Shadows are invalidated first, so the refinement works on what remains.
    TOV_TRY(depthShadowInvalidate(run, *run.in.prior, planes));
    return (run.in.prior->regionRects ? disparityRefineChain2 : disparityRefineChain)(run, *run.in.prior,
                                                                                      planes);
}

Status PriorGuide::collapse(MatchRun& run) const {
    if (!active()) return Status::ok;
    const auto flatten = run.in.prior->regionRects ? flatSceneCollapseInRects : flatSceneCollapse;
    // Takes the corrected offset_, so disparityMaskMean() has to run before this for the
    // correction to count.
    return flatten(run, *run.in.prior, offset_, {depthWork_.plane(), depthEdgeMask_.plane()});
}

}  // namespace tov
