// Finds corners: the places of a picture that can be recognised in another one.
#pragma once

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

/// A corner at a whole pixel, and how pronounced it is.
struct FeaturePoint {
    float x, y;
    float response;
};

/// Up to `maxCorners` corners by Harris's measure, the most pronounced first and at least 15 pixels apart:
///
///     det M - 0.04 (trace M)^2,  M = the sum of (dx, dy)^T (dx, dy) over 3 x 3 pixels
///
/// Corners below 0.4 % of the strongest don't count, nor do those on the image's edge. `corners` has room for
/// `maxCorners`.
Status detectCorners(Plane<const uint8_t> image, int maxCorners, FeaturePoint* corners, int& count);

constexpr int kMostGridCorners = 720;

/// Corners from all over the image: up to 20 from each of 6 x 6 cells, and none within 10 pixels of the edge.
/// Each quarter of the image is searched by itself. `corners` has room for kMostGridCorners.
Status detectGridCorners(QcvParallelPool* pool, Plane<const uint8_t> image, FeaturePoint* corners,
                         int& count);

}  // namespace tov
