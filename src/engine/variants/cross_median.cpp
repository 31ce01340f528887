/*
 * Replaces each value of a plane by the median of a 13-value cross, made of 7 values along the row
 * and 3 each above and below. Tiles are filtered into a scratch plane, which is copied back once
 * all of them are done. Both public functions end in the same filter; one allocates the scratch
 * and can fail, the other is given it.
 */
#include "engine/variants/cross_median.h"

#include <algorithm>
#include <cstring>

#include "base/buf.h"
#include "base/order.h"
#include "engine/filters/tile.h"
#include "engine/filters/unroll.h"
#include "imgproc/image/layout.h"
#include "mat/image_mat.h"

namespace tov {
namespace {

constexpr int kReach = 3;

void sortTwo(uint8_t& a, uint8_t& b) {
    const uint8_t low = lower(a, b);
    b = higher(a, b);
    a = low;
}

/// Of any 8 of 13 values, the lowest and the highest can't be the median: both make room for one new value,
/// until three are left.
uint8_t medianOf13(uint8_t* v) {
    // The first 8 values fill v[0] to v[7]. Each round moves the lowest to v[first] and the
    // highest to v[7], then overwrites v[7] with the next of v[8] to v[12]. After six rounds, six
    // values are dropped on either side and the median is left in v[6].
    constexpr int kLast = 7;
    unroll<6>([&](auto first) {
        constexpr int rest = kLast - first;
        unroll<rest>([&](auto i) { sortTwo(v[first], v[first + 1 + i]); });
        unroll<rest - 1>([&](auto i) { sortTwo(v[first + 1 + i], v[kLast]); });
        if constexpr (first < 5) v[kLast] = v[kLast + 1 + first];
    });
    return v[kLast - 1];
}

// In a plane of 10 rows, row -2 becomes 2 and row 10 becomes 4. The outer minimum is for planes so
// low that the mirrored row would lie outside too: with 2 rows, row -3 becomes 1.
int rowInside(int y, int height) { return std::min(std::abs(y < height ? y : y - 2 * kReach), height - 1); }

void crossRow(Plane<const uint8_t> src, Plane<uint8_t> dst, Tile tile, int y) {
    const uint8_t* others[2 * kReach];
    for (int i = 0; i < kReach; ++i) {
        others[i] = src.row(rowInside(y - kReach + i, src.height));
        others[kReach + i] = src.row(rowInside(y + 1 + i, src.height));
    }
    // Copies the row with 3 extra values on each side, mirrored at the plane's edges, so the loop
    // below needs no border test. The rows above and below are read in place, since they are used
    // just at x itself.
    Tile::Row<uint8_t> along;
    for (int x = tile.left - kReach; x < tile.right + kReach; ++x) {
        along[tile.index(x)] = src.at(borderInterpolate(x, src.width, kBorderReflect101), y);
    }
    uint8_t* __restrict const out = dst.row(y);
    for (int x = tile.left; x < tile.right; ++x) {
        uint8_t v[13];
        unroll<6>([&](auto i) { v[i] = others[i][x]; });
        unroll<7>([&](auto i) { v[6 + i] = along[tile.index(x) - kReach + i]; });
        out[x] = medianOf13(v);
    }
}

void filter(QcvParallelPool* pool, Plane<uint8_t> plane, Plane<uint8_t> scratch) {
    forTiles(pool, plane.width, plane.height,
             [=](const Tile& tile, int y) { crossRow(plane, scratch, tile, y); });
    // Has to wait for all tiles: rows up to 3 away still read the unfiltered values in the plane.
    forEachRow(pool, plane.height,
               [=](int y) { std::memcpy(plane.row(y), scratch.row(y), static_cast<size_t>(plane.width)); });
}

}  // namespace

Status crossMedian7x7(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& image) {
    Plane<uint8_t> planes[4];
    TOV_TRY(planesOf(image, planes));
    const Plane<uint8_t> plane = planes[0];
    // The image is changed only by the filter at the end, so every failure leaves it as it was.
    if (plane.width != image.width) return Status::unsupported;
    const Buf<uint8_t> scratch = Buf<uint8_t>::alloc(int64_t{plane.width} * plane.height);
    if (!scratch) return Status::noMemory;
    filter(pool, plane, scratch.plane(plane.width, plane.height));
    return Status::ok;
}

void crossMedian7x7(Plane<uint8_t> plane, Plane<uint8_t> scratch) { filter(nullptr, plane, scratch); }

}  // namespace tov
