#include "engine/selfcalib/self_calibration.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "engine/selfcalib/correspond.h"
#include "engine/selfcalib/fundamental.h"

namespace tov {
namespace {

constexpr int kMostDisparity = 128;
constexpr float kSameRow = 1.5f;        ///< pixels between the rows of a good match
constexpr float kNearlySameRow = 3.0f;  ///< the same when there are few of those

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

/// Corrects all matches, keeps the good ones, and takes the range of disparities from them. The two outermost
/// at either end may be wrong.
Status rectifiedDisparityRange(MatSize frame, PointMatch* matches, int count, SelfCalibration& result) {
    const auto inside = [&](float x, float y) {
        return x >= 0 && y >= 0 && x <= static_cast<float>(frame.width - 1) &&
               y <= static_cast<float>(frame.height - 1);
    };
    const auto good = [&](const PointMatch& m) {
        return rowsApart(m) <= kSameRow && std::fabs(disparity(m)) <= kMostDisparity && inside(m.x1, m.y1) &&
               inside(m.x2, m.y2);
    };
    std::transform(matches, matches + count, matches,
                   [&](const PointMatch& m) { return corrected(result.correction, m); });
    result.rectMatchCount = static_cast<int>(
        std::copy_if(matches, matches + count, result.rectMatches.data(), good) - result.rectMatches.data());

    const Buf<float> disparities = Buf<float>::alloc(count);
    if (!disparities) return Status::noMemory;
    int used = 0, doubtful = 2;
    if (result.rectMatchCount >= 0.7 * count) {
        for (int i = 0; i < result.rectMatchCount; ++i)
            disparities[used++] = disparity(result.rectMatches[i]);
    } else {
        doubtful = 0;
        for (int i = 0; i < count; ++i)
            if (rowsApart(matches[i]) <= kNearlySameRow) disparities[used++] = disparity(matches[i]);
    }
    if (used < 3) return Status::outOfRange;
    std::sort(disparities.data(), disparities.data() + used);
    result.minDisparity = static_cast<int>(std::floor(disparities[2]));
    result.maxDisparity = static_cast<int>(std::ceil(disparities[used - 1 - doubtful]));
    return Status::ok;
}

}  // namespace

Status runSelfCalibration(QcvParallelPool* pool, Plane<const uint8_t> main, Plane<const uint8_t> aux,
                          double focal, SelfCalibration& result) {
    result = {};
    const MatSize frame{main.width, main.height};
    const Buf<PointMatch> all = Buf<PointMatch>::alloc(kMostGridCorners);
    const Buf<PointMatch> agreeing = Buf<PointMatch>::alloc(kMostGridCorners);
    result.rectMatches = Buf<PointMatch>::alloc(kMostGridCorners);
    if (!all || !agreeing || !result.rectMatches) return Status::noMemory;
    int allCount;
    TOV_TRY(trackGridCorrespondences(pool, main, aux, all.data(), allCount));
    std::copy_n(all.data(), allCount, agreeing.data());
    int count = allCount;
    TOV_TRY(robustInlierFilter(pool, frame, kMostDisparity, agreeing.data(), count));
    TOV_TRY(estimateRectifyingHomographies(agreeing.data(), count, frame, focal, result.correction));
    // Also matches that the fit did without count here: the nearest things are often small.
    return rectifiedDisparityRange(frame, all.data(), allCount, result);
}

}  // namespace tov
