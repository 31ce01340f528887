/*
 * Mixes two 8-bit pictures by weights through a pyramid of halved planes. Both public overloads
 * lead to fuse(), which loads pixels and weights into level 0 in sixteenths, lets FusionPyramid
 * split and join the levels, and writes level 0's first image out through a finishing step.
 * TwoFrameRules picks the resampling by size: plain halving and doubling for larger planes,
 * rounding up and bilinear enlargement for small ones.
 */
#include "hdr/fusion/pyramid_fusion.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/buf.h"
#include "base/numeric.h"
#include "hdr/fusion/pyramid.h"
#include "mat/map_pixels.h"

namespace tov {
namespace {

using Values = Plane<int16_t>;

constexpr int kSmall = 16;  ///< below this, halves of sides are rounded up, and resampling has to be exact

// Has to halve as TwoFrameRules::halved() does for the shorter side, or the count would not end at
// one pixel. A side of 100 goes 50, 25, 12, 6, 3, 2, 1, which makes 8 levels.
int levelsToSinglePixels(int side) {
    int levels = 1;
    for (; side > 1; ++levels) side = (side + (side < kSmall ? 1 : 0)) / 2;
    return levels;
}

/// Weights 1 2 1 in both directions around every second pixel.
void halveRow(Values src, int y, int16_t* columns, Values dst) {
    const int16_t* const above = src.row(std::max(2 * y - 1, 0));
    const int16_t* const middle = src.row(2 * y);
    const int16_t* const below = src.row(std::min(2 * y + 1, src.height - 1));
    for (int x = 0; x < src.width; ++x) {
        // For inputs up to 4080 the sum is at most 16320 and fits 16 bits. The shift by 4 in `put`
        // removes the weight of both directions, 4 x 4.
        columns[x] = static_cast<int16_t>(above[x] + 2 * middle[x] + below[x]);
    }
    int16_t* const out = dst.row(y);
    const auto put = [=](int x, int left, int right) {
        out[x] = static_cast<int16_t>((columns[left] + 2 * columns[2 * x] + columns[right]) >> 4);
    };
    const int last = dst.width - 1;
    put(0, 0, std::min(1, src.width - 1));
    for (int x = 1; x < last; ++x) put(x, 2 * x - 1, 2 * x + 1);
    if (last > 0) put(last, 2 * last - 1, std::min(2 * last + 1, src.width - 1));
}

/// Row `y` of a plane that is twice as large, or one more.
void hdrPyramidUpsample2x(Values src, int y, int width, int16_t* __restrict out) {
    // An odd height has one row more than the doubled source: with 8 source rows, row 16 repeats
    // row 15.
    y = std::min(y, 2 * src.height - 1);
    const int16_t* const upper = src.row(y / 2);
    const int16_t* const lower = src.row(std::min(y / 2 + 1, src.height - 1));
    const int last = src.width - 1;
    const auto put = [=](int x, int next) {
        if (y % 2 == 0) {
            out[2 * x] = upper[x];
            out[2 * x + 1] = static_cast<int16_t>((upper[x] + upper[next]) >> 1);
        } else {
            out[2 * x] = static_cast<int16_t>((upper[x] + lower[x]) >> 1);
            out[2 * x + 1] = static_cast<int16_t>((upper[x] + upper[next] + lower[x] + lower[next] + 2) >> 2);
        }
    };
    for (int x = 0; x < last; ++x) put(x, x + 1);
    put(last, last);
    if (width > 2 * src.width) out[width - 1] = out[width - 2];
}

/// Where a coordinate of the larger plane lies between two of the smaller one.
struct Between {
    int low, high, weight;  ///< of `high`, in 1/256

    // Aligns pixel centres, not corners. From 3 to 5 pixels, place 1 lies at 0.6 * 1.5 - 0.5 =
    // 0.4, between 0 and 1 with weight 102; place 0 lies at -0.2 and takes pixel 0 alone.
    Between(int at, int size, int smallerSize) {
        const double place = static_cast<double>(smallerSize) / size * (at + 0.5) - 0.5;
        const int below = static_cast<int>(std::floor(place));
        low = std::max(below, 0);
        high = std::min(below + 1, smallerSize - 1);
        weight = below < 0 ? 0 : static_cast<int>((place - below) * 256);
    }
};

void hdrPyramidUpsampleBilinear(Values src, int y, int width, int height, int16_t* out) {
    const Between row(y, height, src.height);
    const int16_t *const upper = src.row(row.low), *const lower = src.row(row.high);
    for (int x = 0; x < width; ++x) {
        const Between column(x, width, src.width);
        const auto mix = [&](const int16_t* p) {
            return p[column.low] * 256 + (p[column.high] - p[column.low]) * column.weight;
        };
        const int top = mix(upper);
        // Each direction brings a factor of 256, hence the shift by 16.
        out[x] = static_cast<int16_t>(((mix(lower) - top) * row.weight + top * 256) >> 16);
    }
}

struct TwoFrameRules {
    static constexpr size_t kPictures = 2;

    static bool small(int width, int height) { return std::min(width, height) < kSmall; }
    // The shorter side decides for both, so 31 x 15 becomes 16 x 8. doubleRow() puts the same
    // question to the same finer size, which keeps both directions in step.
    static int halved(int side, int width, int height) { return (side + (small(width, height) ? 1 : 0)) / 2; }
    static void halveRow(Values fine, int y, int16_t* spare, Values coarse) {
        tov::halveRow(fine, y, spare, coarse);
    }
    static void doubleRow(Values coarse, int y, int width, int height, int16_t* out) {
        small(width, height) ? hdrPyramidUpsampleBilinear(coarse, y, width, height, out)
                             : hdrPyramidUpsample2x(coarse, y, width, out);
    }
    static int detail(int difference) { return difference; }
    static int rebuilt(int value) { return value; }
    // Half the weights is added for rounding: 100 and 200 with weights 16 and 48 give (11200 + 32)
    // / 64, cut to 175. Without weights, `last` over 1 passes on the second picture's value.
    static int mixed(int sum, int weights, int last) {
        // Doubles divide integers exactly, and in vectors.
        const double top = weights ? sum + (weights >> 1) : last, bottom = weights ? weights : 1;
        return static_cast<int>(top / bottom);
    }
};

template <class T, class Finish>
Status fuse(QcvParallelPool* pool, const WeightedPlane& a, const WeightedPlane& b, Plane<T> mixture,
            int levels, Finish finish) {
    const int count = levels > 0 ? levels : levelsToSinglePixels(std::min(mixture.width, mixture.height));
    FusionPyramid<TwoFrameRules> pyramid;
    TOV_TRY(pyramid.create(pool, mixture.width, mixture.height, count));
    const std::array<WeightedPlane, 2> sources = {a, b};
    // Both sources are copied in full before `mixture` is written, so it may share memory with one
    // of them.
    for (size_t i = 0; i < 2; ++i) {
        mapPixels(pool, pyramid.finest().image[i], sources[i].pixels, [](int v) { return 16 * v; });
        mapPixels(pool, pyramid.finest().weight[i], sources[i].weight, [](int v) { return 16 * v; });
    }
    pyramid.fuse();
    mapPixels(pool, mixture, pyramid.finest().image[0], finish);
    return Status::ok;
}

}  // namespace

Status hdrPyramidFusion(QcvParallelPool* pool, const WeightedPlane& a, const WeightedPlane& b,
                        Plane<int16_t> mixture, int levels) {
    return fuse(pool, a, b, mixture, levels, [](int16_t v) { return v; });
}

Status hdrPyramidFusion(QcvParallelPool* pool, const WeightedPlane& a, const WeightedPlane& b,
                        Plane<uint8_t> mixture, int levels) {
    // Adding 8 rounds to the nearest level, 1000 to 63; the clamp catches details that overshoot.
    return fuse(pool, a, b, mixture, levels, [](int v) { return clampU8((v + 8) >> 4); });
}

}  // namespace tov
