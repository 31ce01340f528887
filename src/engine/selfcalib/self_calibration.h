// Finds out from the pictures how far the cameras have turned since they were calibrated.
#pragma once

#include "base/buf.h"
#include "base/mat3.h"
#include "base/status.h"
#include "engine/postproc/chain.h"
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
};

/// Of two frames of one size that are already rectified as well as is known. `focal` is their focal length in
/// pixels, which may be a guess. The same frames always give the same result. outOfRange when they don't show
/// enough to tell how the cameras stand.
Status runSelfCalibration(QcvParallelPool* pool, Plane<const uint8_t> main, Plane<const uint8_t> aux,
                          double focal, SelfCalibration& result);

}  // namespace tov
