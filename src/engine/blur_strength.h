// How strongly a scene is blurred: what the request asks for, adapted to how far its depths spread.
#pragma once

#include "engine/context/context.h"

namespace tov {

/// The middle value of the 5 x 5 pixels around (x, y), as far as they exist; between two, their mean rounded
/// up.
int medianDepth5x5(Plane<const uint8_t> map, int x, int y);

/// Where a point of a source image lies in a map of the same scene.
__tag_point toMap(__tag_point source, MatSize sourceSize, MatSize mapSize);

/// A depth map's values without 2 % at each end, and the one in focus.
struct DepthSpan {
    int low, high;
    int focus;
};

/// The spread of disparities around the focus. What lies before it counts less than what lies behind.
float effectiveSpread(const Depth& depth, const DepthSpan& span);

struct BlurStrength {
    float factor;       ///< of the requested intensity, 0.4 to 1
    float curveFactor;  ///< of the bokeh curve; below 1 in scenes that spread far
};
BlurStrength autoBlur(const TovZvkContext& context, float spread);

/// The position of the spread between the limits of the depth-of-field setting, times its scale.
float depthOfFieldValue(const TovZvkContext& context, float spread);

}  // namespace tov
