// What all warps through a homography share: which source position each pixel shows, and how it is read
// there.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <utility>

#include "base/mat3.h"
#include "base/numeric.h"
#include "imgproc/parallel/bands.h"
#include "mat/image_mat.h"
#include "tovalin/types.h"

namespace tov {

/// Where a warp leads a plane's corners when it does nothing but move them all by the same whole pixels,
/// rounded. Most corrections are that small.
inline std::optional<__tag_point> wholeShift(const Mat3& m, int width, int height) {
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

/// Between four pixels, positions in 1/16.
inline uint8_t blend(int a, int b, int c, int d, int fx, int fy) {
    const int left = 16 * a + (c - a) * fy, right = 16 * b + (d - b) * fy;
    return static_cast<uint8_t>((16 * left + (right - left) * fx + 128) >> 8);
}

inline ChromaPair blend(ChromaPair a, ChromaPair b, ChromaPair c, ChromaPair d, int fx, int fy) {
    return {blend(a.v, b.v, c.v, d.v, fx, fy), blend(a.u, b.u, c.u, d.u, fx, fy)};
}

/// A plane that can be read anywhere.
template <class T>
struct WarpSource {
    Plane<const T> plane;
    BorderMode mode = kBorderConstant;
    T value{};
    int left = 0, top = 0;  ///< margins that belong to `plane`

    T at(int x, int y) const {
        x += left, y += top;
        if (x >= 0 && y >= 0 && x < plane.width && y < plane.height) return plane.at(x, y);
        const int i = borderInterpolate(x, plane.width, mode), j = borderInterpolate(y, plane.height, mode);
        return i < 0 || j < 0 ? value : plane.at(i, j);
    }
    /// Between four pixels, at a position in 1/16.
    T between(int u, int v) const {
        const int x = u >> 4, y = v >> 4, i = x + left, j = y + top;
        if (i < 0 || j < 0 || i >= plane.width - 1 || j >= plane.height - 1)
            return blend(at(x, y), at(x + 1, y), at(x, y + 1), at(x + 1, y + 1), u & 15, v & 15);
        const T *const upper = plane.row(j) + i, *const lower = plane.row(j + 1) + i;
        return blend(upper[0], upper[1], lower[0], lower[1], u & 15, v & 15);
    }
};

/// The source positions that count, in 1/16 pixel, both ends included.
struct WarpReach {
    int left = std::numeric_limits<int>::min(), top = left;
    int right = std::numeric_limits<int>::max(), bottom = right;

    bool contains(int u, int v) const { return u >= left && v >= top && u <= right && v <= bottom; }
};

/// The way back through a homography; that of a mere shift by whole pixels is one.
struct WayBack {
    Mat3 toSource;
    bool shifts;

    WayBack(const Mat3& toDestination, int width, int height) : toSource(inverse(toDestination)) {
        const auto shift = wholeShift(toSource, width, height);
        shifts = shift.has_value();
        if (shifts) toSource = Mat3::translation(shift->x, shift->y);
    }

    /// Of a plane that has borders. Only what turns or bends looks at them: a shift moves the pixels that are
    /// there.
    WarpReach reach(int width, int height) const {
        return shifts ? WarpReach{0, 0, 16 * (width - 1), 16 * (height - 1)} : WarpReach{};
    }
};

/// Calls put(x, y, position in 1/16 of a source pixel) for every pixel that has one.
template <class Put>
void forSources(QcvParallelPool* pool, int width, int height, const Mat3& m, Put put) {
    constexpr int kChunk = 256;
    forBands(pool, height, fineBands(height), [&](int first, int end, int) {
        double u[kChunk], v[kChunk], depth[kChunk];
        for (int y = first; y < end; ++y) {
            const Vec3 start = m * Vec3{0, static_cast<double>(y), 1};
            const double x0 = start[0], y0 = start[1], z0 = start[2], dx = m(0, 0), dy = m(1, 0),
                         dz = m(2, 0);
            for (int from = 0; from < width; from += kChunk) {
                const int count = std::min(width - from, kChunk);
                for (int i = 0; i < count; ++i) {  // the divisions by themselves, so that they run in vectors
                    const double x = from + i, z = z0 + dz * x;
                    u[i] = 16 * (x0 + dx * x) / z;
                    v[i] = 16 * (y0 + dy * x) / z;
                    depth[i] = z;
                }
                for (int i = 0; i < count; ++i)
                    if (depth[i] > 0)
                        put(from + i, y, truncSat<int>(std::floor(u[i])), truncSat<int>(std::floor(v[i])));
            }
        }
    });
}

/// Pixels whose position doesn't count stay as they are.
template <class T>
void drawNearest(QcvParallelPool* pool, const WarpSource<T>& src, Plane<T> dst, const Mat3& toSource,
                 const WarpReach& reach) {
    forSources(pool, dst.width, dst.height, toSource, [&](int x, int y, int u, int v) {
        if (reach.contains(u, v)) dst.at(x, y) = src.at(u >> 4, v >> 4);
    });
}
template <class T>
void drawBilinear(QcvParallelPool* pool, const WarpSource<T>& src, Plane<T> dst, const Mat3& toSource,
                  const WarpReach& reach) {
    forSources(pool, dst.width, dst.height, toSource, [&](int x, int y, int u, int v) {
        if (reach.contains(u, v)) dst.at(x, y) = src.between(u, v);
    });
}

}  // namespace tov
