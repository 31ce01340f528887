// What refocus rendering works out once for a picture and its depth map: the picture at working size, the
// guides at the depth map's size, and where the depth has edges.
#pragma once

#include "engine/refocus/refocus_object.h"

namespace tov {

/// Makes every map of the object and fills workLuma, workChroma, guideBgr, guideLuma and depthEdgeMap.
///
/// Needs srcImage, the pool and the settings. The working size is half the source's, a quarter with bigBokeh,
/// and all of it with refocusNoDownScale or when the source is smaller than the depth map.
///
/// Invalid: no source image, or no depth. Unsupported: a source other than TOV_NV12 and TOV_NV21.
Status runRefocusInit(RefocusObject& refocus, const ImageMat& depth);

/// The little of it that a depth mask of width x height needs: blurLevelMap and depthEdgeMap of half that
/// size.
Status prepareDepthMaskInput(RefocusObject& refocus, const ImageMat& depth, int width, int height);

}  // namespace tov
