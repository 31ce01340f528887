/*
 * Draws a plane through a homography once the planes and the reach of the warp have been checked.
 * Both public warps run through one template and differ in the drawing function and the border.
 * The source positions of the four corners give the margin, and a margin beyond the longer side
 * ends the warp before `dst` is touched.
 */
#include "engine/rectify/bordered_warp.h"

#include <algorithm>

#include "engine/rectify/warp_walk.h"

namespace tov {
namespace {

template <class Draw>
Status warpBordered(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                    const Mat3& toDestination, WarpBorder border, Draw draw) {
    const int width = dst.width, height = dst.height;
    if (!src || !dst || src.width != width || src.height != height || src.data == dst.data)
        return Status::invalid;
    const __tag_rect bounds = warpSourceBounds(toDestination, width, height);
    if (warpBorderMargin(width, height, bounds) > std::max(width, height)) return Status::outOfRange;
    const WayBack back(toDestination, width, height);
    draw(pool, WarpSource<uint8_t>{src, border.mode, border.value}, dst, back.toSource,
         back.reach(width, height));
    return Status::ok;
}

}  // namespace

__tag_rect warpSourceBounds(const Mat3& toDestination, int width, int height) {
    const Mat3 m = inverse(toDestination);
    const auto source = [&m](int x, int y) {
        const Vec3 p = m * Vec3{static_cast<double>(x), static_cast<double>(y), 1};
        // Written so that NaN fails the test as well. A corner without positive depth stays where
        // it is and so adds nothing to the margin.
        if (!(p[2] > 0)) return __tag_point{x, y};
        return __tag_point{truncSat<int>(std::round(p[0] / p[2])), truncSat<int>(std::round(p[1] / p[2]))};
    };
    const __tag_point a = source(0, 0), b = source(width, 0), c = source(0, height),
                      d = source(width, height);
    return {std::min(a.x, c.x), std::min(a.y, b.y), std::max(b.x, d.x), std::max(c.y, d.y)};
}

int64_t warpBorderMargin(int width, int height, const __tag_rect& bounds) {
    // In 64 bits because the corners may be saturated, and negating the smallest int would
    // overflow. For a width of 640, a right bound of 650 lies 10 outside, which with 2 more pixels
    // makes a margin of 12.
    const int64_t furthest = std::max({int64_t{bounds.right} - width, -int64_t{bounds.left},
                                       -int64_t{bounds.top}, int64_t{bounds.bottom} - height});
    return std::max<int64_t>(furthest + 2, 0);
}

Status warpGrayPlane(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                     const Mat3& toDestination, WarpBorder border) {
    return warpBordered(pool, src, dst, toDestination, border, drawBilinear<uint8_t>);
}

Status warpGrayPlaneNearest(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                            const Mat3& toDestination) {
    return warpBordered(pool, src, dst, toDestination, {kBorderReflect101, 0}, drawNearest<uint8_t>);
}

}  // namespace tov
