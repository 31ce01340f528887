/*
 * Estimates from two frames how to correct them and which disparities to expect afterwards.
 * Matches are found, filtered and perhaps refined, and a correction is fitted to those that
 * remain. That correction is then applied to all matches found, not just the filtered ones, and
 * the disparity range is read from their sorted disparities. The evidence is filled in step by
 * step, so that a failure still shows how far the estimate came.
 */
#include "engine/selfcalib/self_calibration.h"

#include <algorithm>
#include <cmath>

#include "base/numeric.h"
#include "engine/selfcalib/correspond.h"
#include "engine/selfcalib/fundamental.h"
#include "engine/selfcalib/legacy.h"

namespace tov {
namespace {

constexpr int kMostDisparity = 128;
constexpr float kSameRow = 1.5f;        ///< pixels between the rows of a good match
constexpr float kNearlySameRow = 3.0f;  ///< the same when there are few of those

// Moves both ends of a match by their homographies. The division by the third coordinate is needed
// because a homography gives a point only up to a factor.
PointMatch corrected(const RectifyingPair& correction, const PointMatch& m) {
    const auto apply = [](const Mat3& h, float x, float y) {
        const Vec3 v = h * Vec3{x, y, 1};
        return std::pair(static_cast<float>(v[0] / v[2]), static_cast<float>(v[1] / v[2]));
    };
    const auto [x1, y1] = apply(correction.main, m.x1, m.y1);
    const auto [x2, y2] = apply(correction.aux, m.x2, m.y2);
    return {x1, y1, x2, y2};
}

float disparity(const PointMatch& m) { return m.x1 - m.x2; }
float rowsApart(const PointMatch& m) { return std::fabs(m.y1 - m.y2); }

/// Of corrected matches; `good` are those that lie well. When those are fewer than 70 %, all that lie
/// tolerably count, and at the near end then every one: the nearest things are often small.
template <class Good>
Status disparityRange(const PointMatch* matches, int count, Good good, int& minDisparity, int& maxDisparity) {
    const Buf<float> disparities = Buf<float>::alloc(count);
    if (!disparities) return Status::noMemory;
    // Each call writes from the start of the buffer, so a second collection replaces the first.
    // Both tests used here compare rows with <=, which is false for NaN, and so no match with such
    // a row gets into the sort.
    const auto collect = [&](auto wanted) {
        int used = 0;
        for (int i = 0; i < count; ++i)
            if (wanted(matches[i])) disparities[used++] = disparity(matches[i]);
        return used;
    };
    int used = collect(good), doubtful = 2;
    // Of 20 matches, 13 good ones are too few, as 13 < 14, and the wider test on rows alone takes
    // over.
    if (used < 0.7 * count) {
        doubtful = 0;
        used = collect([](const PointMatch& m) { return rowsApart(m) <= kNearlySameRow; });
    }
    // The lower end is read at index 2, so there have to be three entries.
    if (used < 3) return Status::outOfRange;
    std::sort(disparities.data(), disparities.data() + used);
    // Matches that lead behind the camera may be anywhere.
    minDisparity = truncSat<int>(std::floor(disparities[2]));
    // With 20 entries this is the third largest, index 17, or after the wider test the largest,
    // index 19. Rounding goes outwards at both ends: 40.1 gives 41 here, and -3.2 gives -4 below.
    maxDisparity = truncSat<int>(std::ceil(disparities[used - 1 - doubtful]));
    return Status::ok;
}

/// Corrects all matches, keeps the good ones, and takes the range of disparities from them.
Status rectifiedDisparityRange(MatSize frame, PointMatch* matches, int count, SelfCalibration& result) {
    const auto inside = [&](float x, float y) {
        return x >= 0 && y >= 0 && x <= static_cast<float>(frame.width - 1) &&
               y <= static_cast<float>(frame.height - 1);
    };
    const auto good = [&](const PointMatch& m) {
        return rowsApart(m) <= kSameRow && std::fabs(disparity(m)) <= kMostDisparity && inside(m.x1, m.y1) &&
               inside(m.x2, m.y2);
    };
    // Overwrites the caller's matches with their corrected places, so result.correction must be
    // set before, and the matches must not be corrected again.
    std::transform(matches, matches + count, matches,
                   [&](const PointMatch& m) { return corrected(result.correction, m); });
    result.rectMatchCount = static_cast<int>(
        std::copy_if(matches, matches + count, result.rectMatches.data(), good) - result.rectMatches.data());
    // Gets all matches, not only the ones kept in rectMatches, because the share of good ones and
    // the wider test depend on the rest.
    return disparityRange(matches, count, good, result.minDisparity, result.maxDisparity);
}

}  // namespace

Status disparityRangeFromMatches(const PointMatch* matches, int count, const RectifyingPair& correction,
                                 int& minDisparity, int& maxDisparity) {
    const Buf<PointMatch> moved = Buf<PointMatch>::alloc(count);
    if (!moved) return Status::noMemory;
    std::transform(matches, matches + count, moved.data(),
                   [&](const PointMatch& m) { return corrected(correction, m); });
    // Only rows count here: unlike in rectifiedDisparityRange, neither the frame nor
    // kMostDisparity limits a match.
    return disparityRange(
        moved.data(), count, [](const PointMatch& m) { return rowsApart(m) <= kSameRow; }, minDisparity,
        maxDisparity);
}

Status runSelfCalibration(QcvParallelPool* pool, Plane<const uint8_t> main, Plane<const uint8_t> aux,
                          const SelfCalibrationRule& rule, SelfCalibration& result) {
    result = {};
    const MatSize frame{main.width, main.height};
    const Buf<PointMatch> all = Buf<PointMatch>::alloc(kMostGridCorners);
    // Has more room than `all`, as the legacy path looks for further matches.
    const Buf<PointMatch> agreeing = Buf<PointMatch>::alloc(kMostGridCorners + kMostGridPoints);
    result.rectMatches = Buf<PointMatch>::alloc(kMostGridCorners);
    if (!all || !agreeing || !result.rectMatches) return Status::noMemory;
    int allCount;
    TOV_TRY(trackGridCorrespondences(pool, main, aux, all.data(), allCount));
    result.evidence.found = allCount;
    if (allCount < rule.leastMatches) return Status::outOfRange;
    // The filter works on this copy in place; `all` has to stay whole for the disparity range at
    // the end.
    std::copy_n(all.data(), allCount, agreeing.data());
    int count = allCount;
    TOV_TRY(robustInlierFilter(pool, frame, kMostDisparity, agreeing.data(), count));
    const RefineRule refine{rule.focal, rule.calibrated, kMostDisparity};
    if (rule.legacyPath)
        TOV_TRY(legacyRefineCorrespondences(pool, main, aux, refine, nullptr, agreeing.data(), count));
    result.evidence.kept = count;
    RectifyingFit fit;
    const Status fitted = fitCorrection(agreeing.data(), count, frame, refine, fit);
    // Stored before the status is looked at, so that a refused fit still reports its residual. It
    // stays -1 if the fit never set one.
    result.evidence.residual = fit.rmsAfter;
    TOV_TRY(fitted);
    result.correction = fit.homographies;
    // Also matches that the fit did without count here: the nearest things are often small.
    return rectifiedDisparityRange(frame, all.data(), allCount, result);
}

}  // namespace tov
