/*
 * Finds the largest or smallest value of a neighbourhood that is described by a few rectangles.
 * For each tile of a row, pickRow makes one pass down the columns that yields the extremes for all
 * rectangle heights, repeats them past the image edge, and then joins them across each rectangle's
 * width. The public functions only choose a comparison and a shape at compile time; pickPlane
 * spreads the rows over the pool, and pickAlong treats a lone row as a plane of height 1.
 */
#include "engine/filters/morphology.h"

#include <algorithm>
#include <iterator>

#include "engine/filters/tile.h"
#include "engine/filters/unroll.h"

namespace tov {
namespace {

/// A neighbourhood is a union of rectangles around the pixel, from the lowest to the tallest. The largest
/// value in it is the largest of theirs, and each of them separates into columns and rows.
struct Rectangle {
    // Distances from the centre, which is counted once: {1, 2} is 3 pixels wide and 5 high.
    int halfWidth, halfHeight;
};
constexpr Rectangle kSquare3[] = {{1, 1}};
constexpr Rectangle kSquare5[] = {{2, 2}};
constexpr Rectangle kSquare7[] = {{3, 3}};
constexpr Rectangle kRow5[] = {{2, 0}};
constexpr Rectangle kRow7[] = {{3, 0}};
constexpr Rectangle kRow9[] = {{4, 0}};
constexpr Rectangle kCross3[] = {{1, 0}, {0, 1}};
constexpr Rectangle kDisc5[] = {{2, 1}, {1, 2}};
// A row of the shape is as wide as the widest rectangle that reaches it: 7 pixels at distances 0
// and 1, 5 at distance 2, and 1 at distance 3.
constexpr Rectangle kDisc7[] = {{3, 1}, {2, 2}, {0, 3}};
// Half a width of 4 uses up Tile::kMargin; a wider shape would read outside the tile's row.
constexpr Rectangle kDisc9[] = {{4, 1}, {3, 3}, {0, 4}};

struct Largest {
    template <class T>
    T operator()(T a, T b) const {
        return a > b ? a : b;
    }
};
struct Smallest {
    template <class T>
    T operator()(T a, T b) const {
        return a < b ? a : b;
    }
};

template <class Pick, const auto& shape, class T>
void pickRow(Plane<const T> src, Plane<T> dst, Tile tile, int y) {
    constexpr Pick pick;
    constexpr int parts = std::size(shape);
    // Takes the last rectangle for the tallest, so the shapes must be listed by rising height.
    constexpr int reach = shape[parts - 1].halfHeight;

    // Repeating edge pixels changes no extreme, as the windows hold them already.
    const T* above[reach + 1];
    const T* below[reach + 1];
    for (int i = 0; i <= reach; ++i) {
        above[i] = src.row(std::max(y - i, 0));
        below[i] = src.row(std::min(y + i, src.height - 1));
    }
    Tile::Row<T> columns[parts];
    for (int x = tile.first; x < tile.end; ++x) {
        T value = above[0][x];
        // Grows the window outwards from the pixel's own row: after step i, `value` covers the 2i
        // + 1 rows around y.
        unroll<reach + 1>([&](auto i) {
            value = pick(value, pick(above[i][x], below[i][x]));
            unroll<parts>([&](auto part) {
                // Stores the running extreme when it has just reached this rectangle's height. For
                // kDisc7 the three parts are taken after 3, 5 and 7 rows, all from the same pass.
                if constexpr (shape[part].halfHeight == i) columns[part][tile.index(x)] = value;
            });
        });
    }
    // Has to come before the loop below, which reads up to halfWidth columns on both sides of the
    // tile.
    for (auto& column : columns) tile.repeatEdges<T>(column);

    T* __restrict const out = dst.row(y);
    for (int x = tile.left; x < tile.right; ++x) {
        // The centre column belongs to every rectangle, so starting from it brings in no value
        // from outside the shape.
        T value = columns[0][tile.index(x)];
        unroll<parts>([&](auto part) {
            constexpr int half = shape[part].halfWidth;
            unroll<2 * half + 1>(
                [&](auto i) { value = pick(value, columns[part][tile.index(x) + i - half]); });
        });
        out[x] = value;
    }
}

template <class Pick, const auto& shape, class T>
void pickPlane(QcvParallelPool* pool, Plane<const T> src, Plane<T> dst) {
    forTiles(pool, src.width, src.height, [&](Tile tile, int y) { pickRow<Pick, shape>(src, dst, tile, y); });
}

template <class Pick, const auto& shape>
void pickAlong(const uint8_t* src, int width, uint8_t* dst) {
    // The type is spelled out because it can't be deduced from braced lists.
    pickPlane<Pick, shape, uint8_t>(nullptr, {src, width, 1, 0}, {dst, width, 1, 0});
}

}  // namespace

using Source = Plane<const uint8_t>;
using Target = Plane<uint8_t>;

void dilate3x3(QcvParallelPool* pool, Source src, Target dst) {
    pickPlane<Largest, kSquare3>(pool, src, dst);
}
void dilate5x5(QcvParallelPool* pool, Source src, Target dst) {
    pickPlane<Largest, kSquare5>(pool, src, dst);
}
void dilate7x7(QcvParallelPool* pool, Source src, Target dst) {
    pickPlane<Largest, kSquare7>(pool, src, dst);
}
void dilateCross3x3(QcvParallelPool* pool, Source src, Target dst) {
    pickPlane<Largest, kCross3>(pool, src, dst);
}
void dilateDisc5x5(QcvParallelPool* pool, Source src, Target dst) {
    pickPlane<Largest, kDisc5>(pool, src, dst);
}
void dilateDisc7x7(QcvParallelPool* pool, Source src, Target dst) {
    pickPlane<Largest, kDisc7>(pool, src, dst);
}
void dilateDisc9x9(QcvParallelPool* pool, Source src, Target dst) {
    pickPlane<Largest, kDisc9>(pool, src, dst);
}

// Since pixels outside don't count, erosion doesn't eat inwards from the image border: a plane
// full of 255 stays full.
void erode3x3(QcvParallelPool* pool, Source src, Target dst) {
    pickPlane<Smallest, kSquare3>(pool, src, dst);
}
void erode5x5(QcvParallelPool* pool, Source src, Target dst) {
    pickPlane<Smallest, kSquare5>(pool, src, dst);
}
void erode7x7(QcvParallelPool* pool, Source src, Target dst) {
    pickPlane<Smallest, kSquare7>(pool, src, dst);
}
void erodeDisc5x5(QcvParallelPool* pool, Source src, Target dst) {
    pickPlane<Smallest, kDisc5>(pool, src, dst);
}
void erodeDisc7x7(QcvParallelPool* pool, Source src, Target dst) {
    pickPlane<Smallest, kDisc7>(pool, src, dst);
}
void erodeDisc9x9(QcvParallelPool* pool, Source src, Target dst) {
    pickPlane<Smallest, kDisc9>(pool, src, dst);
}

// The row shapes have no height, so only the width matters. Near the ends the window shrinks: at x
// = 0 this is the largest of columns 0 to 2.
void rowMax5U8(const uint8_t* src, int width, uint8_t* dst) { pickAlong<Largest, kRow5>(src, width, dst); }
void rowMax7U8(const uint8_t* src, int width, uint8_t* dst) { pickAlong<Largest, kRow7>(src, width, dst); }
void rowMax9U8(const uint8_t* src, int width, uint8_t* dst) { pickAlong<Largest, kRow9>(src, width, dst); }
void rowMin5U8(const uint8_t* src, int width, uint8_t* dst) { pickAlong<Smallest, kRow5>(src, width, dst); }
void rowMin7U8(const uint8_t* src, int width, uint8_t* dst) { pickAlong<Smallest, kRow7>(src, width, dst); }
void rowMin9U8(const uint8_t* src, int width, uint8_t* dst) { pickAlong<Smallest, kRow9>(src, width, dst); }

// Compares signed values, so negative ones rank below 0.
void dilate3x3S32(QcvParallelPool* pool, Plane<const int32_t> src, Plane<int32_t> dst) {
    pickPlane<Largest, kSquare3>(pool, src, dst);
}

}  // namespace tov
