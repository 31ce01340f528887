/*
 * Warps images by walking over the destination and fetching each pixel from where it came from in
 * the source. WayBack supplies the inverse homography, and a WarpReach says which source positions
 * count; both the reach and the positions are in 1/16 pixel. warpProjective checks formats and
 * filter, then draws luma and chroma as the format needs. The two-plane functions leave luma to
 * warpGrayPlane and differ only in how they draw chroma.
 */
#include "engine/variants/warp_image.h"

#include "engine/rectify/warp_walk.h"

namespace tov {
namespace {

/// Each pair of 4:2:0 goes where the lower left of its four pixels goes.
void drawHalfChroma(QcvParallelPool* pool, const WarpSource<ChromaPair>& src, Plane<ChromaPair> dst,
                    const Mat3& m, const WarpReach& reach) {
    // Applied before m, it turns a pair's position into that of a luma pixel: pair (3, 2) stands
    // for pixel (6, 5).
    const Mat3 toPixel{{2, 0, 0, 0, 2, 1, 0, 0, 1}};
    forSources(pool, dst.width, dst.height, m * toPixel, [&](int x, int y, int u, int v) {
        // The reach is tested in luma positions, before they are halved. Columns round up and rows
        // down, which undoes toPixel: pixel (6, 5) is u = 96, v = 80 and gives pair (3, 2) again.
        if (reach.contains(u, v)) dst.at(x, y) = src.at(((u >> 4) + 1) >> 1, v >> 5);
    });
}

template <class T>
WarpSource<T> withMargins(const Plane<uint8_t>& bytes, const WarpMargins& m) {
    const Plane<const T> p = bytes.as<const T>();
    // Moves the start up and left into the margins and enlarges the plane to match; the last two
    // values tell where the image itself begins. Margins count in elements of T, and their memory
    // must be readable.
    return {{p.row(-m.top) - m.left, p.width + m.left + m.right, p.height + m.top + m.bottom, p.pitch},
            kBorderReplicate,
            T{},
            m.left,
            m.top};
}

/// The luma like a gray plane, and the chroma by draw(source, homography, what counts).
template <class Draw>
Status warpTwoPlanes(QcvParallelPool* pool, const TwoPlanes& src, const TwoPlanes& dst,
                     const Mat3& toDestination, WarpBorder luma, WarpBorder chroma, Draw draw) {
    TOV_TRY(warpGrayPlane(pool, src.luma, dst.luma, toDestination, luma));
    const int width = dst.luma.width, height = dst.luma.height;
    const WayBack back(toDestination, width, height);
    draw(pool, WarpSource<ChromaPair>{src.chroma, chroma.mode, {chroma.value, chroma.value}}, dst.chroma,
         back.toSource, back.reach(width, height));
    return Status::ok;
}

}  // namespace

Status warpProjective(QcvParallelPool* pool, const Image& src, const Image& dst, const Mat3& toDestination,
                      Filter filter, const WarpMargins& margins) {
    Plane<uint8_t> from[4], to[4];
    TOV_TRY(planesOf(src, from));
    TOV_TRY(planesOf(dst, to));
    const bool half = src.format == TOV_NV12 || src.format == TOV_NV21, full = src.format == TOV_LPI444_VU;
    const bool words = src.format == 0x710, nearest = filter == Filter::nearest;
    // Equal first planes mean a warp in place, which would read pixels that were already
    // overwritten.
    if (src.format != dst.format || src.width != dst.width || src.height != dst.height ||
        from[0].data == to[0].data || !(half || full || words || src.format == TOV_GRAY8) ||
        (words && !nearest) || (full && nearest))
        return Status::invalid;

    const WayBack back(toDestination, dst.width, dst.height);
    const Mat3& m = back.toSource;
    // For a width of 640 without margins the upper limit is 16 * 639 - 1 = 10223, just short of
    // the last column, and a right margin of 4 raises it to 10287.
    const WarpReach withMargin{-16 * margins.left, -16 * margins.top,
                               16 * (src.width - 1 + margins.right) - 1,  // the last pixel has no neighbour
                               16 * (src.height - 1 + margins.bottom) - 1};
    // A pure shift gets the reach of the image alone, without margins.
    const WarpReach reach = back.shifts ? back.reach(src.width, src.height) : withMargin;
    if (words) {
        drawNearest(pool, withMargins<uint32_t>(from[0], margins), to[0].as<uint32_t>(), m, reach);
        return Status::ok;
    }
    const WarpSource<uint8_t> luma = withMargins<uint8_t>(from[0], margins);
    (nearest ? drawNearest<uint8_t> : drawBilinear<uint8_t>)(pool, luma, to[0], m, reach);
    if (full) {
        drawBilinear(pool, withMargins<ChromaPair>(from[1], margins), to[1].as<ChromaPair>(), m, reach);
    } else if (half) {
        // Margins are given in luma pixels, and a pair covers two of them each way; an odd 5
        // becomes 2. The reach stays in luma units, as drawHalfChroma expects.
        const WarpMargins halves{margins.left / 2, margins.top / 2, margins.right / 2, margins.bottom / 2};
        drawHalfChroma(pool, withMargins<ChromaPair>(from[1], halves), to[1].as<ChromaPair>(), m, reach);
    }
    return Status::ok;
}

Status warpTwoPlaneNv21(QcvParallelPool* pool, const TwoPlanes& src, const TwoPlanes& dst,
                        const Mat3& toDestination, WarpBorder luma, WarpBorder chroma) {
    return warpTwoPlanes(pool, src, dst, toDestination, luma, chroma, drawHalfChroma);
}

Status warpTwoPlane899(QcvParallelPool* pool, const TwoPlanes& src, const TwoPlanes& dst,
                       const Mat3& toDestination, WarpBorder luma, WarpBorder chroma) {
    return warpTwoPlanes(pool, src, dst, toDestination, luma, chroma, drawBilinear<ChromaPair>);
}

}  // namespace tov
