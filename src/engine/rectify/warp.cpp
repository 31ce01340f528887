#include "engine/rectify/warp.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/numeric.h"
#include "engine/rectify/warp_walk.h"

namespace tov {
namespace {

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
