#pragma once

#include <optional>

#include "engine/context/context.h"
#include "engine/rectify/rectify_maps.h"

namespace tov {

/// The size of the depth map for a main image: its sides divided by the smallest whole number that brings the
/// longer one to what the performance level allows, rounded down to even ones.
MatSize workingSizeFor(int32_t mainWidth, int32_t mainHeight, int32_t performanceLevel);

/// Chooses the working size for such frames and makes their maps; with an image degree, for pictures at any
/// angle.
Status calibrate(TovZvkContext& context, FrameSizes frames, std::optional<int> imageDegree = {});

}  // namespace tov
