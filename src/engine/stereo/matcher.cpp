/*
 * Checks a request, fixes its working size and takes it through preparation, one matching method
 * and the finish. Checks come before any allocation, and the code behind them relies on the limits
 * they set. The result is touched only in the finish, so a request that fails earlier leaves it as
 * it was. Parameters are set up separately: first the defaults of a method, then, if wanted, a
 * range from feature matches.
 */
#include "engine/stereo/matcher.h"

#include <algorithm>

#include "engine/stereo/match_run.h"

namespace tov {
namespace {

// The placement must have exactly the main frame's size and lie within the auxiliary view. Sides
// are limited to INT16_MAX because the index tables store positions in 16 bits.
bool fits(const MatchingStageInput& in) {
    const auto [width, height] = std::pair(in.mainLuma.width, in.mainLuma.height);
    const __tag_rect& at = in.placement;
    const bool sameChroma = in.mainChroma.width == width && in.mainChroma.height == height;
    const bool halfChroma = in.mainChroma.width == width / 2 && in.mainChroma.height == height / 2;
    return in.mainLuma && in.mainChroma && in.auxLuma && width > 1 && height > 1 &&
           (sameChroma || halfChroma) && at.right - at.left == width && at.bottom - at.top == height &&
           at.left >= 0 && at.top >= 0 && at.right <= in.auxLuma.width && at.bottom <= in.auxLuma.height &&
           width <= INT16_MAX && height <= INT16_MAX && (in.pointCount == 0 || in.points);
}

/// Frames of one size lie on each other.
MatchingStageInput placed(MatchingStageInput in) {
    const __tag_rect& at = in.placement;
    // Only an all-zero placement counts as not given. If the sizes differ it stays empty, and
    // fits() then refuses it.
    const bool nowhere = at.left == 0 && at.top == 0 && at.right == 0 && at.bottom == 0;
    if (nowhere && in.mainLuma.width == in.auxLuma.width && in.mainLuma.height == in.auxLuma.height)
        in.placement = {0, 0, in.mainLuma.width, in.mainLuma.height};
    return in;
}

/// The planes that are always read have one size.
bool usable(const MatcherPriorRecord& prior) {
    const Plane<const uint8_t>& depth = prior.depthPlane;
    const auto isLike = [&](const Plane<const uint8_t>& p) {
        return p && p.width == depth.width && p.height == depth.height;
    };
    // A second plane is accepted only together with a confidence plane, as the guide reads both
    // once the second is there.
    return depth.width > 0 && depth.height > 0 && isLike(depth) &&
           (!prior.secondPlane || (isLike(prior.secondPlane) && isLike(prior.confidencePlane))) &&
           (prior.peopleCount == 0 || prior.people);
}

bool valid(const MatcherParams& p) {
    // Written so that NaN fails as well.
    const auto isScale = [](float s) { return s > 0 && s <= 1; };
    return p.method >= 1 && p.method <= 5 && isCostKind(p.costKind) && p.numD >= 1 &&
           p.numD <= kMostDisparities && p.minD >= -128 && p.minD <= 128 && isScale(p.scaleRows) &&
           isScale(p.scaleCols) && (p.method != 1 || p.costKind == static_cast<int>(CostKind::gradient));
}

}  // namespace

Status stereoMatchParamsInit(MatcherParams& params, int method) {
    if (method < 1 || method > 5) return Status::unsupported;
    // Resets the range too, so setDisparityRange() has to be called after this and not before.
    params = {};
    params.method = method;
    if (method == 1) params.costKind = static_cast<int>(CostKind::gradient);
    if (method == 2 || method == 4) params.scaleRows = 0.5f;
    if (method == 2) params.scaleCols = 0.5f;
    return Status::ok;
}

void setDisparityRange(MatcherParams& params, int smallest, int largest) {
    // For disparities from 10 to 50, 5 go below zero and the range is 55. That gives minD -5 and
    // numD 63 / 16 * 16 + 16 = 64.
    const int below = smallest >= 15 ? 0 : std::min(15 - smallest, 60);
    const int range = below + largest;
    params.minD = -below;
    params.numD = range < 24 ? 32 : std::min((range + 8) / 16 * 16 + 16, kMostDisparities);
}

Status stereoMatcherRun(QcvParallelPool* pool, const MatchingStageInput& given, const MatcherParams& params,
                        MatchingStageOutput& result) {
    const MatchingStageInput input = placed(given);
    if (!fits(input) || !valid(params) || (input.prior && !usable(*input.prior))) return Status::invalid;
    // Blocks need every pixel.
    MatcherParams used = params;
    if (used.method == 1) used.scaleRows = used.scaleCols = 1;
    // Method 5 rounds down, the others to the nearest: half of 1081 rows is 540 there and 541
    // elsewhere.
    const float rounding = used.method == 5 ? 0 : 0.5f;
    const auto scaled = [&](int side, float scale) {
        return std::max(static_cast<int>(scale * static_cast<float>(side) + rounding), 2);
    };
    const MatSize frame{input.mainLuma.width, input.mainLuma.height};
    // The run keeps references to `input` and `used`, which therefore are locals declared before
    // it.
    MatchRun run{.pool = pool,
                 .in = input,
                 .params = used,
                 .frame = frame,
                 .work = {scaled(frame.width, used.scaleCols), scaled(frame.height, used.scaleRows)}};
    TOV_TRY(run.prepare());
    TOV_TRY(params.method == 1   ? blockMatchDisparityMT(run)
            : params.method == 2 ? matchLocally(run)
                                 : matchSemiGlobal(run));
    return run.finish(result);
}

}  // namespace tov
