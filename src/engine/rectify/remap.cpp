#include "engine/rectify/remap.h"

#include <algorithm>
#include <cmath>

#include "base/numeric.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// Four neighbours' places in a plane, from the upper left one.
struct Corners {
    int left, right;
    ptrdiff_t above, below;
};

/// Mirrors about the edges when a neighbour lies outside; nearly none does.
template <class T>
Corners cornersAt(Plane<const T> src, int x, int y) {
    if (x >= 0 && y >= 0 && x < src.width - 1 && y < src.height - 1)
        return {x, x + 1, y * src.pitch, (y + 1) * src.pitch};
    const auto column = [&](int i) { return borderInterpolate(i, src.width, kBorderReflect101); };
    const auto row = [&](int i) { return borderInterpolate(i, src.height, kBorderReflect101) * src.pitch; };
    return {column(x), column(x + 1), row(y), row(y + 1)};
}

/// Far beyond any frame, and safe to add to.
int whole(float position) { return std::clamp(truncSat<int>(position), -(1 << 28), 1 << 28); }

/// Calls row(y, columns) for every row, and clears what it leaves out.
template <class T, class Row>
void forRows(QcvParallelPool* pool, Plane<T> dst, const MapPair& map, Row row) {
    forBands(pool, dst.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const Range columns = map.columns(y);
            std::fill(dst.row(y), dst.row(y) + columns.begin, T{});
            row(y, columns);
            std::fill(dst.row(y) + columns.end, dst.row(y) + dst.width, T{});
        }
    });
}

}  // namespace

void remapLuma(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, const MapPair& map,
               Sampling how) {
    forRows(pool, dst, map, [&](int y, Range columns) {
        const float* const mx = map.x.row(y);
        const float* const my = map.y.row(y);
        uint8_t* const out = dst.row(y);
        for (int x = columns.begin; x < columns.end; ++x) {
            const int column = whole(mx[x]), row = whole(my[x]);
            const Corners c = cornersAt(src, column, row);
            const uint8_t* const a = src.data + c.above;
            const uint8_t* const b = src.data + c.below;
            if (how == Sampling::mean) {
                out[x] = static_cast<uint8_t>((a[c.left] + a[c.right] + b[c.left] + b[c.right] + 2) >> 2);
                continue;
            }
            // Weights of the left and upper neighbours in 1/1024; positions just outside count as the edge.
            const int wc = std::min(truncSat<int>((static_cast<float>(column + 1) - mx[x]) * 1024), 1024);
            const int wr = std::min(truncSat<int>((static_cast<float>(row + 1) - my[x]) * 1024), 1024);
            const int upper = wc * a[c.left] + (1024 - wc) * a[c.right],
                      lower = wc * b[c.left] + (1024 - wc) * b[c.right];
            out[x] = clampU8((upper * wr + lower * (1024 - wr) + (1 << 19)) >> 20);
        }
    });
}

void remapChroma(QcvParallelPool* pool, Plane<const ChromaPair> src, Plane<ChromaPair> dst,
                 const MapPair& map) {
    forRows(pool, dst, map, [&](int y, Range columns) {
        const auto* const bytes = reinterpret_cast<const uint8_t*>(src.data);
        for (int x = columns.begin; x < columns.end; ++x) {
            const Corners c = cornersAt(src, whole(map.x.at(x, y)) >> 1, whole(map.y.at(x, y)) >> 1);
            const uint8_t* const a = bytes + c.above;
            const uint8_t* const b = bytes + c.below;
            const int l = 2 * c.left, r = 2 * c.right;
            dst.at(x, y) = {static_cast<uint8_t>((a[l] + a[r] + b[l] + b[r] + 2) >> 2),
                            static_cast<uint8_t>((a[l + 1] + a[r + 1] + b[l + 1] + b[r + 1] + 2) >> 2)};
        }
    });
}

int mapReach(const MapPair& map, int width, int height) {
    const int right = map.x.width - 1, bottom = map.x.height - 1;
    // A map with spans may be far larger than the frame that it shows.
    float minX = 0, minY = 0, maxX = map.spans ? 0 : static_cast<float>(right - 1),
          maxY = map.spans ? 0 : static_cast<float>(bottom - 1);
    const auto look = [&](int x, int y) {
        const float u = map.x.at(x, y), v = map.y.at(x, y);
        minX = std::min(minX, u), maxX = std::max(maxX, u);
        minY = std::min(minY, v), maxY = std::max(maxY, v);
    };
    for (int y = 0; y <= bottom; ++y) {
        const Range columns = map.columns(y);
        if (!columns.empty()) look(columns.begin, y), look(columns.end - 1, y);
    }
    for (const int y : {0, bottom}) {
        const Range columns = map.columns(y);
        for (int x = columns.begin; x < columns.end; ++x) look(x, y);
    }
    return std::max({0, whole(std::ceil(maxX)) + 2 - width, -whole(std::floor(minX)),
                     -whole(std::floor(minY)), whole(std::ceil(maxY)) + 2 - height});
}

Status checkReach(const MapPair& map, int width, int height) {
    return mapReach(map, width, height) > std::max(width, height) / 2 ? Status::outOfRange : Status::ok;
}

}  // namespace tov
