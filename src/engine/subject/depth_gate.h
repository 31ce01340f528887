// Background seen through the gaps of near things, as a depth camera knows it: it measures the near things
// around a gap and nothing in it, because what lies behind is out of its reach.
#pragma once

#include "engine/subject/region_analysis.h"

namespace tov {

/// What the depth camera has measured, as levels of a map of `size` whose 255 levels stand for numD
/// disparities from minD on; 0 is no depth. The camera's frame is turned by `degree` first.
Status depthCameraLevels(QcvParallelPool* pool, const DepthCamera& camera, int degree, MatSize size, int minD,
                         int numD, ImageMat& levels);

/// Puts what the map shows in the nearer half of its range onto its far end where `measured` has a hole with
/// a near rim. Holes at the picture's edge, what is dark and the surroundings of the only face or the
/// picture's middle stay. The less structure (`texture`) there was to match, the surer it is by `weights`.
Status subjectMaskDepthGate(QcvParallelPool* pool, Faces faces, Plane<const uint8_t> measured,
                            Plane<const uint8_t> luma, Plane<const uint8_t> texture, Plane<uint8_t> map,
                            Plane<uint32_t> weights);

}  // namespace tov
