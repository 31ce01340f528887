#pragma once

#include "engine/context/context.h"

namespace tov {

/// The size of the depth map for a main image: its sides divided by the smallest whole number that brings the
/// longer one to what the performance level allows, rounded down to even ones.
MatSize workingSizeFor(int32_t mainWidth, int32_t mainHeight, int32_t performanceLevel);

}  // namespace tov
