// Warps whole images through a homography, for hosts of the self-calibration that look at corrected frames.
// The pipeline folds its corrections into the rectification maps instead, see engine/rectify/rectify_pair.h.
#pragma once

#include "base/mat3.h"
#include "base/status.h"
#include "engine/rectify/bordered_warp.h"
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
/// pixels, moves all corners alike only copies, and leaves the margins alone. Invalid: anything else, and a
/// warp in place.
Status warpProjective(QcvParallelPool* pool, const Image& src, const Image& dst, const Mat3& toDestination,
                      Filter filter, const WarpMargins& margins = {});

struct TwoPlanes {
    Plane<uint8_t> luma;
    Plane<ChromaPair> chroma;
};
/// Like warpGrayPlane, with chroma of half the size, which takes the nearest pair, and of the same size.
Status warpTwoPlaneNv21(QcvParallelPool* pool, const TwoPlanes& src, const TwoPlanes& dst,
                        const Mat3& toDestination, WarpBorder luma, WarpBorder chroma);
Status warpTwoPlane899(QcvParallelPool* pool, const TwoPlanes& src, const TwoPlanes& dst,
                       const Mat3& toDestination, WarpBorder luma, WarpBorder chroma);

}  // namespace tov
