// Warps planes through a 3 x 3 homography.
#pragma once

#include "base/mat3.h"
#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

enum class Filter { nearest, bilinear };

/// dst(x, y) = src(toSource (x, y, 1)) where that lies inside `src`, else 0. Both planes have one size and
/// don't overlap. A warp that moves no corner by half a pixel copies.
void warpDisparityToView(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                         const Mat3& toSource, Filter filter);
/// The same for 32-bit values, which are never mixed.
void warpConfidenceToView(QcvParallelPool* pool, Plane<const uint32_t> src, Plane<uint32_t> dst,
                          const Mat3& toSource);

/// `correction` leads from `src` to `dst`. Outside `src`, it is read mirrored about its edges. outOfRange
/// when the warp reaches further out than the longer side.
Status warpGrayPlane(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                     const Mat3& correction);

/// The same correction for an image of another size.
Mat3 scaleHomography(const Mat3& h, double scaleX, double scaleY);

}  // namespace tov
