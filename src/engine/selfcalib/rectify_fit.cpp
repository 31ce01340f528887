/*
 * Fits a correction to point matches and refuses it when too much is left. Both fitRectification
 * functions go through estimateRectifyingHomographies, which turns the fitted parameters into
 * homographies, and end in accept. For calibrated cameras that is one full fit. The scaled way
 * first changes the auxiliary points by a size and a shift of rows, then searches for the size
 * that leaves the smallest residual.
 */
#include "engine/selfcalib/rectify_fit.h"

#include <algorithm>
#include <cmath>

#include "base/buf.h"
#include "engine/selfcalib/fit_problem.h"

namespace tov {
namespace {

constexpr double kLargestResidual = 5;  ///< pixels

/// The main picture's size by the auxiliary one's, from pairs of matches 15 to 31 rows apart. How far apart
/// they are in the other picture also depends on how it is turned, so both are fitted:
///
///     rows2 = rows1 / scale + turn columns1
double startingScale(const PointMatch* matches, int count) {
    double xx = 0, xy = 0, yy = 0, xv = 0, yv = 0;
    for (int i = 0; i < count; ++i)
        for (int j = 0; j < i; ++j) {
            const double y = matches[i].y1 - matches[j].y1;
            if (std::fabs(y) < 15 || std::fabs(y) > 31) continue;
            const double x = matches[i].x1 - matches[j].x1, v = matches[i].y2 - matches[j].y2;
            xx += x * x, xy += x * y, yy += y * y, xv += x * v, yv += y * v;
        }
    // Cramer's rule on the normal equations of this least-squares fit: product / determinant is 1
    // / scale. If rows 20 apart in the main picture are 19 apart in the other and nothing is
    // turned, the scale is 20 / 19 = 1.053. Without usable pairs product is 0 and the scale 1.
    const double determinant = xx * yy - xy * xy, product = xx * yv - xy * xv;
    return product > 0 ? std::min(determinant / product, 1.08) : 1;
}

/// Takes a fit over, unless it leaves too much.
Status accept(const RectifyingFit& fit, RectifyingFit& result) {
    result.rmsBefore = fit.rmsBefore;
    result.rmsAfter = fit.rmsAfter;
    // Negated so that a residual of NaN is refused as well.
    if (!(fit.rmsAfter <= kLargestResidual)) return Status::outOfRange;
    result.homographies = fit.homographies;
    return Status::ok;
}

}  // namespace

Status estimateRectifyingHomographies(const PointMatch* matches, int count, MatSize frame, double focal,
                                      bool shared, RectifyingFit& result) {
    if (count < 1 || !(focal > 0)) return Status::invalid;
    FitProblem problem(matches, count, frame, focal, shared);
    const FitResidual residual = shared ? lmFitShared(problem) : lmFitFull(problem);
    result = {{}, residual.before, residual.after};
    // Parameters that never moved leave the exact identity that corrects() compares with; computed
    // homographies could miss it by rounding.
    if (problem.now != problem.start)
        result.homographies = shared ? problem.model.rectHomographiesShared(problem.now)
                                     : problem.model.rectHomographiesFull(problem.now);
    return Status::ok;
}

Status fitRectificationFull(const PointMatch* matches, int count, MatSize frame, double focal,
                            RectifyingFit& result) {
    RectifyingFit fit;
    TOV_TRY(estimateRectifyingHomographies(matches, count, frame, focal, false, fit));
    return accept(fit, result);
}

Status fitRectificationScaled(const PointMatch* matches, int count, MatSize frame, double focal,
                              RectifyingFit& result) {
    if (count < 1) return Status::invalid;
    const Buf<PointMatch> scaled = Buf<PointMatch>::alloc(count);
    if (!scaled) return Status::noMemory;
    double lower = 0;
    for (int i = 0; i < count; ++i) lower += matches[i].y2 - matches[i].y1;
    const int cx = frame.width / 2, cy = frame.height / 2;
    // Half of the rows between the pictures are left to the fit.
    const Mat3 raise = Mat3::translation(0, -lower / count / 2);
    const auto change = [&](double scale) {
        // Scales about the middle, after the raise: with scale 1.05 and cx 320, column 420 goes to
        // 441 - 16 = 425 and column 320 stays.
        return Mat3{{scale, 0, (1 - scale) * cx, 0, scale, (1 - scale) * cy, 0, 0, 1}} * raise;
    };
    const auto fitWith = [&](double scale, RectifyingFit& fit) {
        const Mat3 m = change(scale);
        std::transform(matches, matches + count, scaled.data(), [&](PointMatch p) {
            const Vec3 v = m * Vec3{p.x2, p.y2, 1};
            p.x2 = static_cast<float>(v[0]);
            p.y2 = static_cast<float>(v[1]);
            return p;
        });
        return estimateRectifyingHomographies(scaled.data(), count, frame, focal, true, fit);
    };

    double scale = startingScale(matches, count), step = 0.01;
    RectifyingFit best, next;
    TOV_TRY(fitWith(scale, best));
    // Walks on while the residual doesn't grow. A failed first try only turns the direction round,
    // so from 1.00 the walk ends at 1.05 or 0.96 at the furthest. `scale` moves only together with
    // `best`.
    for (int i = 0; i < 5; ++i) {
        TOV_TRY(fitWith(scale + step, next));
        if (next.rmsAfter <= best.rmsAfter) {
            best = next;
            scale += step;
        } else if (i == 0) {
            step = -step;
        } else {
            break;
        }
    }
    // The fit saw points that were already changed, so the change has to act first and stands on
    // the right.
    best.homographies.aux = best.homographies.aux * change(scale);
    return accept(best, result);
}

}  // namespace tov
