// Finds out from the pictures how far the cameras have turned since they were calibrated.
#pragma once

#include "base/buf.h"
#include "base/mat3.h"
#include "base/status.h"
#include "engine/postproc/point_match.h"
#include "engine/selfcalib/rectify_fit.h"
#include "tovalin/parallel.h"

namespace tov {

struct SelfCalibration {
    /// What brings the frames onto equal rows.
    RectifyingPair correction;
    /// Features found in both frames, at their corrected places, and the disparities that they suggest, in
    /// whole pixels.
    Buf<PointMatch> rectMatches;
    int rectMatchCount = 0;
    int minDisparity = 0;
    int maxDisparity = 128;

    /// What all this rests on. Also set when the estimate fails.
    struct Evidence {
        int found = 0;         ///< matches
        int kept = 0;          ///< of these, the ones that agree with one geometry
        double residual = -1;  ///< how far they are from equal rows after the correction; -1 without one
    } evidence;
};

struct SelfCalibrationRule {
    /// Of the frames, in pixels. May be a guess.
    double focal = 0;
    /// Whether the cameras have been calibrated. If not, fewer of their properties are told apart, but the
    /// auxiliary frame may also show things a little larger or smaller.
    bool calibrated = true;
    /// Look for more matches where there are few, and judge them by the directions of their neighbours.
    bool legacyPath = false;
    /// With fewer, there is no estimate. Below 9, nothing tells right matches from wrong ones.
    int leastMatches = 9;
};

/// Of two frames of one size that are already rectified as well as is known. The same frames always give the
/// same result. outOfRange when they don't show enough to tell how the cameras stand.
Status runSelfCalibration(QcvParallelPool* pool, Plane<const uint8_t> main, Plane<const uint8_t> aux,
                          const SelfCalibrationRule& rule, SelfCalibration& result);

/// The same under its second name, which nothing in the library uses.
inline constexpr auto& runSelfCalibrationTwin = runSelfCalibration;

/// The disparities that corrected matches suggest, in whole pixels, but for the two outermost at either end.
/// outOfRange for fewer than 3 matches on equal rows.
Status disparityRangeFromMatches(const PointMatch* matches, int count, const RectifyingPair& correction,
                                 int& minDisparity, int& maxDisparity);

}  // namespace tov
