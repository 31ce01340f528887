// From the camera pair's calibration to the rectification maps that a request needs.
#pragma once

#include <optional>

#include "engine/context/context.h"

namespace tov {

/// The size of the depth map for a main image: its sides divided by the smallest whole number that brings the
/// longer one to what the performance level allows, rounded down to even ones.
MatSize workingSizeFor(int32_t mainWidth, int32_t mainHeight, int32_t performanceLevel);
/// The same for a context: with a calibration, the host may have chosen another size.
MatSize workingSizeFor(const TovZvkContext& context, MatSize main);

/// Chooses the working size for such frames and sees to their maps, which are made anew only when something
/// that they follow from has changed. With an image degree, for pictures at any angle.
Status calibrate(TovZvkContext& context, MatSize main, MatSize aux, std::optional<int> imageDegree = {});

}  // namespace tov
