// Warps whole images through a homography, for hosts of the self-calibration that look at corrected frames.
// The pipeline folds its corrections into the rectification maps instead, see engine/rectify/rectify_pair.h.
#pragma once

#include "base/mat3.h"
#include "base/status.h"
#include "engine/rectify/warp.h"
#include "imgproc/image/layout.h"
#include "mat/image_mat.h"

namespace tov {

/// Pixels around an image that may be read, too.
struct WarpMargins {
    int left = 0, top = 0, right = 0, bottom = 0;
};

/// dst(x, y) = src(toDestination^-1 (x, y, 1)); pixels whose source lies outside `src` and its margins stay
/// as they are. Both images have one size and format: gray, 32-bit values (nearest only), 4:2:0 with pairs,
/// whose chroma is never mixed, or a pair for every pixel (bilinear only). A warp that, rounded to whole
/// pixels, moves all corners alike only copies. Invalid: anything else, and a warp in place.
Status warpProjective(QcvParallelPool* pool, const Image& src, const Image& dst, const Mat3& toDestination,
                      Filter filter, const WarpMargins& margins = {});

/// What stands around a plane; `value` counts with kBorderConstant only.
struct WarpBorder {
    BorderMode mode = kBorderConstant;
    uint8_t value = 0;
};

/// The part of the source that a warp looks at, as far as its corners tell, rounded.
__tag_rect warpSourceBounds(const Mat3& toDestination, int width, int height);
/// How many pixels around the source such a part needs.
int64_t warpBorderMargin(int width, int height, const __tag_rect& bounds);

/// Bilinear, and every pixel gets a value. outOfRange: the warp needs a wider margin than the longer side.
Status warpGrayPlane(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                     const Mat3& toDestination, WarpBorder border);
/// The same for values that can't be mixed, mirrored outside.
Status warpGrayPlaneNearest(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                            const Mat3& toDestination);

struct TwoPlanes {
    Plane<uint8_t> luma;
    Plane<ChromaPair> chroma;
};
/// The same with chroma of half the size, which takes the nearest pair, and of the same size.
Status warpTwoPlaneNv21(QcvParallelPool* pool, const TwoPlanes& src, const TwoPlanes& dst,
                        const Mat3& toDestination, WarpBorder luma, WarpBorder chroma);
Status warpTwoPlane899(QcvParallelPool* pool, const TwoPlanes& src, const TwoPlanes& dst,
                       const Mat3& toDestination, WarpBorder luma, WarpBorder chroma);

}  // namespace tov
