#include "engine/rectify/warp.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <optional>

#include "base/numeric.h"
#include "engine/mat/image_mat.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// Where a warp leads a plane's corners when it does nothing but move them all by the same whole pixels,
/// rounded. Most corrections are that small.
std::optional<__tag_point> wholeShift(const Mat3& m, int width, int height) {
    std::optional<__tag_point> shift;
    for (const auto& [x, y] : {std::pair{0, 0}, {width, 0}, {0, height}, {width, height}}) {
        const Vec3 p = m * Vec3{static_cast<double>(x), static_cast<double>(y), 1};
        __tag_point moved{0, 0};  // corners behind the camera stay
        if (p[2] > 0)
            moved = {truncSat<int>(std::round(p[0] / p[2]) - x), truncSat<int>(std::round(p[1] / p[2]) - y)};
        if (!shift) shift = moved;
        if (moved.x != shift->x || moved.y != shift->y) return std::nullopt;
    }
    return shift;
}

template <class T>
void clear(Plane<T> plane) {
    for (int y = 0; y < plane.height; ++y) std::fill_n(plane.row(y), plane.width, T{});
}

/// dst(x, y) = src(x + by.x, y + by.y) where there is one, else 0.
template <class T>
void copyShifted(Plane<const T> src, Plane<T> dst, __tag_point by) {
    if (by.x != 0 || by.y != 0) clear(dst);
    const int64_t first = std::max(0, -by.x), end = std::min<int64_t>(dst.width, int64_t{src.width} - by.x);
    if (first >= end) return;
    for (int y = 0; y < dst.height; ++y) {
        const int64_t from = int64_t{y} + by.y;
        if (from < 0 || from >= src.height) continue;
        std::memcpy(dst.row(y) + first, src.row(static_cast<int>(from)) + first + by.x,
                    sizeof(T) * static_cast<size_t>(end - first));
    }
}

/// Between four pixels, positions in 1/16.
uint8_t blend(int a, int b, int c, int d, int fx, int fy) {
    const int left = 16 * a + (c - a) * fy, right = 16 * b + (d - b) * fy;
    return static_cast<uint8_t>((16 * left + (right - left) * fx + 128) >> 8);
}

/// Calls put(x, y, position in 1/16 of a source pixel) for every pixel that has one.
template <class Put>
void forSources(QcvParallelPool* pool, int width, int height, const Mat3& m, Put put) {
    forBands(pool, height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const Vec3 start = m * Vec3{0, static_cast<double>(y), 1};
            for (int x = 0; x < width; ++x) {
                const double d = start[2] + m(2, 0) * x;
                if (!(d > 0)) continue;
                put(x, y, truncSat<int>(std::floor(16 * (start[0] + m(0, 0) * x) / d)),
                    truncSat<int>(std::floor(16 * (start[1] + m(1, 0) * x) / d)));
            }
        }
    });
}

template <class T>
void warpNearest(QcvParallelPool* pool, Plane<const T> src, Plane<T> dst, const Mat3& m) {
    forSources(pool, dst.width, dst.height, m, [&](int x, int y, int u, int v) {
        u >>= 4, v >>= 4;
        if (u >= 0 && v >= 0 && u < src.width && v < src.height) dst.at(x, y) = src.at(u, v);
    });
}

}  // namespace

void warpDisparityToView(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, const Mat3& m,
                         Filter filter) {
    if (const auto shift = wholeShift(m, src.width, src.height)) return copyShifted(src, dst, *shift);
    clear(dst);
    if (filter == Filter::nearest) return warpNearest(pool, src, dst, m);
    forSources(pool, dst.width, dst.height, m, [&](int x, int y, int u, int v) {
        const int i = u >> 4, j = v >> 4;
        if (i < 0 || j < 0 || i >= src.width - 1 || j >= src.height - 1) return;
        dst.at(x, y) =
            blend(src.at(i, j), src.at(i + 1, j), src.at(i, j + 1), src.at(i + 1, j + 1), u & 15, v & 15);
    });
}

void warpConfidenceToView(QcvParallelPool* pool, Plane<const uint32_t> src, Plane<uint32_t> dst,
                          const Mat3& m) {
    if (const auto shift = wholeShift(m, src.width, src.height)) return copyShifted(src, dst, *shift);
    clear(dst);
    warpNearest(pool, src, dst, m);
}

Mat3 scaleHomographyPair(const Mat3& h, double scaleX, double scaleY) {
    return Mat3::scale(scaleX, scaleY) * h * Mat3::scale(1 / scaleX, 1 / scaleY);
}

}  // namespace tov
