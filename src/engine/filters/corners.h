// Finds well-spread corners to track from one image to another.
#pragma once

#include <cstdint>

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/memory.h"

namespace tov {

struct FeaturePoint {
    float x, y;      ///< pixels
    float response;  ///< comparable within one image
};

struct CornerDetectParams {
    int maxCorners = 1000;        ///< at least 1
    double qualityLevel = 0.004;  ///< responses up to this fraction of the strongest are dropped; above 0
    double minDistance = 15;      ///< pixels between any two corners; below 1: not looked at
    int blockSize = 3;            ///< side of the window that gradients are summed over; 1 to 45
    bool useHarris = true;        ///< else the response is the smaller eigenvalue of the gradient matrix
    double harrisK = 0.04;
};

/// Writes the strongest corners, strongest first, to `corners`, which has room for maxCorners, and their
/// number to `count`. With a b; b c the sums of the products of the 3 x 3 Sobel gradients over the window,
/// the response is a c - b^2 - k (a + c)^2 on a scale that depends on the window, or the smaller eigenvalue.
///
/// A corner is a local maximum of the response and never lies on the image's outermost rows and columns.
/// Pixels where `mask`, if any, is 0 can't be corners, but still hide weaker neighbours. Invalid: a parameter
/// out of range. An image without corners is a success.
Status detectTrackingCorners(PlatMemHandle mem, Plane<const uint8_t> image, Plane<const uint8_t> mask,
                             FeaturePoint* corners, int& count, const CornerDetectParams& params);

/// Bytes that one call takes at most from its memory handle, to size a manager of its own.
int64_t cornerDetectWorkSize(int height, int width, const CornerDetectParams& params);

}  // namespace tov
