// Finds the same places in both pictures of a pair.
#pragma once

#include "base/status.h"
#include "engine/postproc/point_match.h"
#include "engine/selfcalib/corners.h"

namespace tov {

/// Corners of `main` that are found again in `aux`, a picture of the same size; `matches` has room for
/// kMostGridCorners. They are followed twice, the second time from the displacement that most of them share.
/// Black counts as outside of the pictures. outOfRange when there is nothing to follow, or nothing is found.
///
/// With `goodCount`, the corners that were lost follow behind that many matches, without a place in `aux` and
/// with a score of 1; `count` counts them, too.
Status trackGridCorrespondences(QcvParallelPool* pool, Plane<const uint8_t> main, Plane<const uint8_t> aux,
                                PointMatch* matches, int& count, int* goodCount = nullptr);

}  // namespace tov
