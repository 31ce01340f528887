// The "RSR" stage: brings a request's frames to the working size and into the orientation in which each of
// them is used.
#pragma once

#include "engine/context/context.h"

namespace tov {

/// How far the frames are turned clockwise to be matched: until the auxiliary camera lies to the right. 0
/// without a calibration; the frames then come rectified.
int matchingDegree(const TovZvkContext& context);

/// Fills the context's images from its request: the main one turned by the image degree, and the pair to
/// match. The maps must be ready when there is a calibration.
Status zvkPrepareRectifyInput(TovZvkContext& context, int imageDegree);
void releaseWorkImages(TovZvkContext& context);

}  // namespace tov
