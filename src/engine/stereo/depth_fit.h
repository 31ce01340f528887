// How a depth camera's depth predicts the disparity of the pair. Geometry gives the scale; the offset drifts
// with the cameras and is measured on every pair anew.
#pragma once

#include <optional>

#include "base/status.h"
#include "engine/postproc/point_match.h"
#include "mat/image_mat.h"
#include "tovalin/parallel.h"

namespace tov {

/// Measures the offset in
///
///     disparity = scale / depth + offset
///
/// by the feature matches of a frame, which the depth plane covers at a size of its own. Matches without
/// depth or near a depth edge don't count, and neither do outliers. No offset when fewer than 10 matches and
/// than 30 % of them are left.
Status depthPriorCalibrate(QcvParallelPool* pool, Plane<const uint8_t> depth, MatSize frame, float scale,
                           const PointMatch* points, int pointCount, std::optional<float>& offset);

}  // namespace tov
