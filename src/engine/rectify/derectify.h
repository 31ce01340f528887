// Carries the matcher's results from the rectified frame back to the geometry of the main frame.
#pragma once

#include "engine/context/context.h"

namespace tov {

/// Rewrites the maps, all of one size and turned by `degree`, at the maps' result size. Each value goes
/// to a block of 2 x 2 pixels; where blocks meet, the later one in row order stays, and what none reaches is
/// 0. Confidences have 32 bits, the others 8.
Status derectifyResult(QcvParallelPool* pool, const RectifyMaps& maps, ImageMat& disparity,
                       ImageMat& confidence, ImageMat& second, ImageMat& texture, int degree);
/// Maps for any angle say which of their pixels count.
inline constexpr auto& derectifyResultDiagonal = derectifyResult;

/// The same for a single map of 8 bits, such as a mask that was made from the results.
Status derectifyPlaneU8(QcvParallelPool* pool, const RectifyMaps& maps, ImageMat& map, int degree);

/// Turns maps clockwise by 90, 180 or 270 degrees into planes that have the size for it. The positions in
/// them stay what they are.
Status transposeMapPair(QcvParallelPool* pool, int degree, Plane<const float> x, Plane<const float> y,
                        Plane<float> turnedX, Plane<float> turnedY);

}  // namespace tov
