// Thins points out so that all parts of a picture have their share.
#pragma once

#include "base/status.h"
#include "engine/selfcalib/corners.h"
#include "mat/image_mat.h"

namespace tov {

/// The most pronounced first.
void sortFeaturePointsByResponse(FeaturePoint* points, int count);
inline constexpr auto& sortTrackCornersByResponse = sortFeaturePointsByResponse;

/// Cuts the frame into cells x cells parts and keeps up to `most` points of each, in their order, or the most
/// pronounced ones where there are more. Points within 10 pixels of the edge go. The rest comes cell by cell,
/// row after row. outOfRange for a count of 0.
Status selectGridHessianPoints(MatSize frame, int cells, int most, FeaturePoint* points, int& count);

}  // namespace tov
