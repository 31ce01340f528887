// What all warps through a homography share: which source position each pixel shows, and how it is read
// there.
#pragma once

#include <cmath>
#include <optional>
#include <utility>

#include "base/mat3.h"
#include "base/numeric.h"
#include "imgproc/parallel/bands.h"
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

/// Calls put(x, y, position in 1/16 of a source pixel) for every pixel that has one.
template <class Put>
void forSources(QcvParallelPool* pool, int width, int height, const Mat3& m, Put put) {
    forBands(pool, height, fineBands(height), [&](int first, int end, int) {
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

}  // namespace tov
