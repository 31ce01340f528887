// Warps planes through a 3 x 3 homography.
#pragma once

#include "base/mat3.h"
#include "base/plane.h"
#include "tovalin/parallel.h"

namespace tov {

enum class Filter { nearest, bilinear };

/// dst(x, y) = src(toSource (x, y, 1)) where that lies inside `src`, else 0. Both planes have one size and
/// don't overlap. A warp that, rounded to whole pixels, moves all corners alike only copies. In any other the
/// last row and column of `src` count as outside, as they have no neighbours there. The nearest pixel is the
/// one that a position lies in.
void warpDisparityToView(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                         const Mat3& toSource, Filter filter);
/// The same for 32-bit values, which are never mixed.
void warpConfidenceToView(QcvParallelPool* pool, Plane<const uint32_t> src, Plane<uint32_t> dst,
                          const Mat3& toSource);

template <class T>
struct Warped {
    Plane<const T> src;
    Plane<T> dst;
};
/// The same for the matcher's results, all of one size, with the nearest pixel.
void warpResultsToView(QcvParallelPool* pool, const Mat3& toSource, const Warped<uint8_t> (&bytes)[3],
                       const Warped<uint32_t>& words);

/// A homography of one image for the same image at another size.
Mat3 scaleHomographyPair(const Mat3& h, double scaleX, double scaleY);

}  // namespace tov
