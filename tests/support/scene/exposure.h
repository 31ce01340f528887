// The same scene once more, through another shutter time and by a hand that moved.
#pragma once

#include <array>

#include "support/scene/scene.h"

namespace tov::scene {

struct Exposure {
    double light = 1;       ///< linear, times the scene's; what gets brighter than white is lost
    double degrees = 0;     ///< by which the scene turns clockwise about the frame's middle
    double dx = 0, dy = 0;  ///< pixels by which it then moves right and down
    double noise = 0.7;     ///< standard deviation, in 8-bit steps

    /// Where a frame of this size shows what an unmoved one shows at (x, y).
    std::array<double, 2> place(double x, double y, int width, int height) const;
};

/// A frame from the middle of `scene`, which is larger by what the motion needs. Both are NV21 or both NV12.
Frame expose(const Frame& scene, int width, int height, const Exposure& exposure);

}  // namespace tov::scene
