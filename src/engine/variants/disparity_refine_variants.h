// Lighter forms of the "DBF" stage, for callers that run it on maps of their own.
#pragma once

#include "engine/disparity_refine.h"

namespace tov {

/// Solver, median and smoothing only; holes are filled by what the matcher was sure of. Invalid without a
/// solver or for planes of another size than its picture.
Status runDisparityBilateralRefineLite(QcvParallelPool* pool, const BilateralSolver* solver,
                                       Plane<const uint32_t> weights, ImageMat& map);

/// Straightens the outline of what is near in the middle, or around the single face, instead of looking for
/// thin parts of the subject. Uses neither bodies nor extra regions.
Status runDisparityBilateralRefineInline(QcvParallelPool* pool, const DisparityRefineInput& in,
                                         ImageMat& map);

}  // namespace tov
