// Warps planes through a homography and fills what comes in from outside.
#pragma once

#include "base/mat3.h"
#include "base/status.h"
#include "mat/image_mat.h"
#include "tovalin/parallel.h"

namespace tov {

/// What stands around a plane; `value` counts with kBorderConstant only.
struct WarpBorder {
    BorderMode mode = kBorderConstant;
    uint8_t value = 0;
};

/// The part of the source that a warp looks at, as far as its corners tell, rounded.
__tag_rect warpSourceBounds(const Mat3& toDestination, int width, int height);
/// How many pixels around the source such a part needs.
int64_t warpBorderMargin(int width, int height, const __tag_rect& bounds);

/// dst(x, y) = src(toDestination^-1 (x, y, 1)), between pixels. Both planes have one size. A warp that,
/// rounded to whole pixels, moves all corners alike only copies, and `dst` stays as it is where nothing
/// comes. outOfRange, and nothing written: the warp needs a wider margin than the longer side.
Status warpGrayPlane(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                     const Mat3& toDestination, WarpBorder border);
/// The same for values that can't be mixed, mirrored outside.
Status warpGrayPlaneNearest(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                            const Mat3& toDestination);

}  // namespace tov
