// Finds blobs: places whose surroundings are darker or brighter on all sides.
#pragma once

#include "engine/variants/features/layer_maxima.h"

namespace tov {

/// The least response for an image whose pixels sum up to `sum`. `level` is the number of pixels that show
/// something; when both are 0, `usual` counts.
float hessianThresholdFromBrightness(double sum, int level, bool brightScene, float usual);

/// Blobs of `image` at whole pixels. While there are fewer than 300, weaker ones count, too, and then the 400
/// most pronounced remain. `points` has room for kMostFeatures. An image without any is no failure. Invalid
/// for parameters outside their range.
Status detectHessianPoints(QcvParallelPool* pool, Plane<const uint8_t> image, const HessianParams& params,
                           const RowSpan* spans, int level, FeaturePoint* points, int& count);

}  // namespace tov
