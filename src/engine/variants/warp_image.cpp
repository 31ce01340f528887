#include "engine/variants/warp_image.h"

#include <algorithm>
#include <limits>

#include "engine/rectify/warp_walk.h"

namespace tov {
namespace {

/// A plane that can be read anywhere.
template <class T>
struct Source {
    Plane<const T> plane;
    BorderMode mode;
    T value;
    int left = 0, top = 0;  ///< margins that belong to `plane`

    T at(int x, int y) const {
        x += left, y += top;
        if (x >= 0 && y >= 0 && x < plane.width && y < plane.height) return plane.at(x, y);
        const int i = borderInterpolate(x, plane.width, mode), j = borderInterpolate(y, plane.height, mode);
        return i < 0 || j < 0 ? value : plane.at(i, j);
    }
};

/// The source positions that count, in 1/16 pixel, both ends included.
struct Reach {
    int left = std::numeric_limits<int>::min(), top = left;
    int right = std::numeric_limits<int>::max(), bottom = right;

    bool contains(int u, int v) const { return u >= left && v >= top && u <= right && v <= bottom; }
};

template <class T>
void drawNearest(QcvParallelPool* pool, const Source<T>& src, Plane<T> dst, const Mat3& m,
                 const Reach& reach) {
    forSources(pool, dst.width, dst.height, m, [&](int x, int y, int u, int v) {
        if (reach.contains(u, v)) dst.at(x, y) = src.at(u >> 4, v >> 4);
    });
}

uint8_t mix(uint8_t a, uint8_t b, uint8_t c, uint8_t d, int fx, int fy) { return blend(a, b, c, d, fx, fy); }
ChromaPair mix(ChromaPair a, ChromaPair b, ChromaPair c, ChromaPair d, int fx, int fy) {
    return {blend(a.v, b.v, c.v, d.v, fx, fy), blend(a.u, b.u, c.u, d.u, fx, fy)};
}

template <class T>
void drawBilinear(QcvParallelPool* pool, const Source<T>& src, Plane<T> dst, const Mat3& m,
                  const Reach& reach) {
    forSources(pool, dst.width, dst.height, m, [&](int x, int y, int u, int v) {
        if (!reach.contains(u, v)) return;
        const int i = u >> 4, j = v >> 4;
        dst.at(x, y) =
            mix(src.at(i, j), src.at(i + 1, j), src.at(i, j + 1), src.at(i + 1, j + 1), u & 15, v & 15);
    });
}

/// Each pair of 4:2:0 goes where the lower left of its four pixels goes.
void drawHalfChroma(QcvParallelPool* pool, const Source<ChromaPair>& src, Plane<ChromaPair> dst,
                    const Mat3& m, const Reach& reach) {
    const Mat3 toPixel{{2, 0, 0, 0, 2, 1, 0, 0, 1}};
    forSources(pool, dst.width, dst.height, m * toPixel, [&](int x, int y, int u, int v) {
        if (reach.contains(u, v)) dst.at(x, y) = src.at(((u >> 4) + 1) >> 1, v >> 5);
    });
}

template <class T>
Source<T> withMargins(const Plane<uint8_t>& bytes, const WarpMargins& m) {
    const Plane<const T> p = bytes.as<const T>();
    return {{p.row(-m.top) - m.left, p.width + m.left + m.right, p.height + m.top + m.bottom, p.pitch},
            kBorderReplicate,
            T{},
            m.left,
            m.top};
}

/// How a homography is drawn: a mere shift by whole pixels.
Mat3 sourceOf(const Mat3& toDestination, int width, int height, bool& shifts) {
    const Mat3 m = inverse(toDestination);
    const auto shift = wholeShift(m, width, height);
    shifts = shift.has_value();
    return shifts ? Mat3::translation(shift->x, shift->y) : m;
}

template <class T>
Source<T> bordered(Plane<const T> plane, WarpBorder border, T value) {
    return {plane, border.mode, value};
}

/// Draws the luma and hands chroma(homography) the rest.
template <class Chroma>
Status warpBordered(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                    const Mat3& toDestination, Filter filter, WarpBorder border, Chroma chroma) {
    if (!src || !dst || src.width != dst.width || src.height != dst.height || src.data == dst.data)
        return Status::invalid;
    const __tag_rect bounds = warpSourceBounds(toDestination, dst.width, dst.height);
    if (warpBorderMargin(dst.width, dst.height, bounds) > std::max(dst.width, dst.height))
        return Status::outOfRange;
    bool shifts;
    const Mat3 m = sourceOf(toDestination, dst.width, dst.height, shifts);
    const auto draw = filter == Filter::nearest ? drawNearest<uint8_t> : drawBilinear<uint8_t>;
    draw(pool, bordered(src, border, border.value), dst, m, {});
    chroma(m);
    return Status::ok;
}

}  // namespace

__tag_rect warpSourceBounds(const Mat3& toDestination, int width, int height) {
    const Mat3 m = inverse(toDestination);
    const auto source = [&m](int x, int y) {
        const Vec3 p = m * Vec3{static_cast<double>(x), static_cast<double>(y), 1};
        if (!(p[2] > 0)) return __tag_point{x, y};
        return __tag_point{truncSat<int>(std::round(p[0] / p[2])), truncSat<int>(std::round(p[1] / p[2]))};
    };
    const __tag_point a = source(0, 0), b = source(width, 0), c = source(0, height),
                      d = source(width, height);
    return {std::min(a.x, c.x), std::min(a.y, b.y), std::max(b.x, d.x), std::max(c.y, d.y)};
}

int64_t warpBorderMargin(int width, int height, const __tag_rect& bounds) {
    const int64_t furthest = std::max({int64_t{bounds.right} - width, -int64_t{bounds.left},
                                       -int64_t{bounds.top}, int64_t{bounds.bottom} - height});
    return std::max<int64_t>(furthest + 2, 0);
}

Status warpProjective(QcvParallelPool* pool, const Image& src, const Image& dst, const Mat3& toDestination,
                      Filter filter, const WarpMargins& margins) {
    Plane<uint8_t> from[4], to[4];
    TOV_TRY(planesOf(src, from));
    TOV_TRY(planesOf(dst, to));
    const bool half = src.format == TOV_NV12 || src.format == TOV_NV21, full = src.format == TOV_LPI444_VU;
    const bool words = src.format == 0x710, nearest = filter == Filter::nearest;
    if (src.format != dst.format || src.width != dst.width || src.height != dst.height ||
        from[0].data == to[0].data || !(half || full || words || src.format == TOV_GRAY8) ||
        (words && !nearest) || (full && nearest))
        return Status::invalid;

    bool shifts;
    const Mat3 m = sourceOf(toDestination, dst.width, dst.height, shifts);
    // The nearest pixel is the one that a position lies in; between pixels, the last one has no neighbour.
    const int further = nearest ? 15 : shifts ? 0 : -1;
    const Reach reach{-16 * margins.left, -16 * margins.top, 16 * (src.width - 1 + margins.right) + further,
                      16 * (src.height - 1 + margins.bottom) + further};
    if (words) {
        drawNearest(pool, withMargins<uint32_t>(from[0], margins), to[0].as<uint32_t>(), m, reach);
        return Status::ok;
    }
    const Source<uint8_t> luma = withMargins<uint8_t>(from[0], margins);
    (nearest ? drawNearest<uint8_t> : drawBilinear<uint8_t>)(pool, luma, to[0], m, reach);
    if (full) {
        drawBilinear(pool, withMargins<ChromaPair>(from[1], margins), to[1].as<ChromaPair>(), m, reach);
    } else if (half) {
        const WarpMargins halves{margins.left / 2, margins.top / 2, margins.right / 2, margins.bottom / 2};
        drawHalfChroma(pool, withMargins<ChromaPair>(from[1], halves), to[1].as<ChromaPair>(), m, reach);
    }
    return Status::ok;
}

Status warpGrayPlane(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                     const Mat3& toDestination, WarpBorder border) {
    return warpBordered(pool, src, dst, toDestination, Filter::bilinear, border, [](const Mat3&) {});
}

Status warpGrayPlaneNearest(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                            const Mat3& toDestination) {
    return warpBordered(pool, src, dst, toDestination, Filter::nearest, {kBorderReflect101, 0},
                        [](const Mat3&) {});
}

Status warpTwoPlaneNv21(QcvParallelPool* pool, const TwoPlanes& src, const TwoPlanes& dst,
                        const Mat3& toDestination, WarpBorder luma, WarpBorder chroma) {
    return warpBordered(pool, src.luma, dst.luma, toDestination, Filter::bilinear, luma, [&](const Mat3& m) {
        const ChromaPair value{chroma.value, chroma.value};
        drawHalfChroma(pool, bordered<ChromaPair>(src.chroma, chroma, value), dst.chroma, m, {});
    });
}

Status warpTwoPlane899(QcvParallelPool* pool, const TwoPlanes& src, const TwoPlanes& dst,
                       const Mat3& toDestination, WarpBorder luma, WarpBorder chroma) {
    return warpBordered(pool, src.luma, dst.luma, toDestination, Filter::bilinear, luma, [&](const Mat3& m) {
        const ChromaPair value{chroma.value, chroma.value};
        drawBilinear(pool, bordered<ChromaPair>(src.chroma, chroma, value), dst.chroma, m, {});
    });
}

}  // namespace tov
