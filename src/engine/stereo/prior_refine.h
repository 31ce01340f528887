// Takes back disparities that a depth camera contradicts.
#pragma once

#include "engine/stereo/match_run.h"

namespace tov {

constexpr int kFlatTexture = 9;  ///< disparities of pixels with more texture are left alone

/// A depth camera's planes at the main frame's size.
struct PriorPlanes {
    Plane<const uint8_t> depthWork;
    Plane<const uint8_t> depthEdgeMask;  ///< 255 near depth edges
};

/// Marks disparities of flat pixels as Invalid::depthShadow where a near object hides the background from the
/// depth camera, but not from the main one, and where the matcher took that background for the object.
Status depthShadowInvalidate(MatchRun& run, const MatcherPriorRecord& prior, const PriorPlanes& planes);

/// Where the depth camera sees nothing although the picture is bright, a flat pixel is far away. Near
/// disparities there become Invalid::priorConflict, in darker parts half as certain, and on people that are
/// overexposed the far end of all disparities.
Status disparityRefineChain(MatchRun& run, const MatcherPriorRecord& prior, const PriorPlanes& planes);
/// The same where both `regionRects` meet.
Status disparityRefineChain2(MatchRun& run, const MatcherPriorRecord& prior, const PriorPlanes& planes);

/// Gives all pixels the mean disparity when depth and disparities agree that the scene is flat.
Status flatSceneCollapse(MatchRun& run, const MatcherPriorRecord& prior, float offset,
                         const PriorPlanes& planes);
/// The same for a depth camera that covers `regionRects` only.
Status flatSceneCollapseInRects(MatchRun& run, const MatcherPriorRecord& prior, float offset,
                                const PriorPlanes& planes);

}  // namespace tov
