// A matcher of its own, by slanted planes: every pixel starts with a random one and takes over better ones
// from its neighbours and from the other view. For experiments with surfaces that the cost volume of the
// other methods cuts into steps. Slow: some 100 window costs for each pixel.
#pragma once

#include <array>

#include "base/buf.h"
#include "base/status.h"

namespace tov {

/// disparity(x, y) = a x + b y + c
struct DisparityPlane {
    float a, b, c;
};

/// One view of the pair and what is known about each of its pixels.
struct PatchView {
    Plane<const uint8_t> image;
    Plane<uint8_t> disparity;
    int towardOther;  ///< -1: column x shows what the other view has at x - disparity; 1: at x + disparity

    Buf<float> gradient{}, cost{};
    Buf<DisparityPlane> planes{};

    int width() const { return image.width; }
    int height() const { return image.height; }
    int64_t at(int x, int y) const { return int64_t{y} * image.width + x; }

    /// Allocates and finds the gradients.
    Status prepare();
};

/// Whole disparities below `count`, and planes through them that lean at random, the same on every run.
void randomPlaneInit(PatchView& view, int count);
/// The cost of every pixel's disparity.
void planeCostInit(PatchView& view, const PatchView& other);
/// Offers every inner pixel the planes of its neighbours, once in each direction, in both views.
void planeSpatialPropagate(PatchView& first, PatchView& second);
/// Offers the planes of each view to the pixels of the other that they lead to.
void planeViewPropagate(PatchView& first, PatchView& second);

/// The disparities of both views of a rectified pair, in whole pixels. All planes have one size. Invalid:
/// other sizes, or a count beyond 1 to 256.
Status patchMatchStereo(Plane<const uint8_t> left, Plane<const uint8_t> right, int count,
                        Plane<uint8_t> leftDisparity, Plane<uint8_t> rightDisparity);

}  // namespace tov
