// How far a depth camera's planes can be trusted, pixel by pixel.
#pragma once

#include "base/status.h"
#include "mat/image_mat.h"
#include "tovalin/parallel.h"

namespace tov {

/// 255 within 8 pixels of a depth edge, else 0. An edge is where the squared steps to the right and to the
/// lower neighbour add up to `threshold` or more. `edges` is created.
Status priorEdgeMask(QcvParallelPool* pool, Plane<const uint8_t> depth, int threshold, ImageMat& edges);

/// 256 exp(-variance / 100), at most 255, of the depth around each pixel; the neighbourhood ends where the
/// guide has an edge. 0 without depth. `weight` is created.
Status priorSmoothnessWeight(QcvParallelPool* pool, Plane<const uint8_t> depth, const ImageMat& guide,
                             ImageMat& weight);

/// 127 where a surface dazzles the depth camera: its infrared light comes back at full strength and with
/// little confidence somewhere on the surface. 255 elsewhere. `usable` is created.
Status secondMapOcclusionMask(QcvParallelPool* pool, Plane<const uint8_t> depth,
                              Plane<const uint8_t> infrared, Plane<const uint8_t> confidence,
                              ImageMat& usable);

}  // namespace tov
