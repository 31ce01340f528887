// Finds corners: the places of a picture that can be recognised in another one.
#pragma once

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

/// A place at a whole pixel, and how pronounced it is.
struct FeaturePoint {
    float x, y;
    float response;
};
using TrackCorner = FeaturePoint;  ///< one to follow into another picture

struct CornerParams {
    int maxCorners = 1000;
    double qualityLevel = 0.004;  ///< least response, as a part of the strongest one
    double minDistance = 15;      ///< pixels between two corners; below 1 they may touch
    int blockSize = 3;            ///< side of the window, 1 to 45; even ones count as the next odd one
    bool useHarris = true;        ///< else the smallest eigenvalue
    double harrisK = 0.04;
};

/// How much each pixel is a corner: with the sum M of (dx, dy)^T (dx, dy) over the window around it,
///
///     det M - harrisK (trace M)^2, scaled into 32 bits,  or the smallest eigenvalue of M.
///
/// The planes have one size, of at least 2 x 2.
Status cornerResponseMap(Plane<const uint8_t> image, const CornerParams& params, Plane<int32_t> response);

/// The corners where `mask` isn't 0, or everywhere without one, but for the image's outermost pixels. The
/// most pronounced come first. `corners` has room for maxCorners. Invalid for parameters outside their range.
Status detectCorners(Plane<const uint8_t> image, const CornerParams& params, Plane<const uint8_t> mask,
                     FeaturePoint* corners, int& count);

/// By their names among the filters.
using CornerDetectParams = CornerParams;
inline constexpr auto& detectTrackingCorners = detectCorners;

constexpr int kMostGridCorners = 720;

/// Corners from all over the image, cell by cell: up to 20 from each of 6 x 6, and none within 10 pixels of
/// the edge. Each quarter of the image is searched by itself and gives up to a quarter of maxCorners, at most
/// 250. `corners` has room for kMostGridCorners. outOfRange without any corner.
Status detectGridCorners(QcvParallelPool* pool, Plane<const uint8_t> image, const CornerParams& params,
                         FeaturePoint* corners, int& count);

}  // namespace tov
