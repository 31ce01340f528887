#include "engine/filters/morphology.h"

#include <algorithm>
#include <iterator>

#include "engine/filters/unroll.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// A neighbourhood is a union of rectangles around the pixel, from the lowest to the tallest. The largest
/// value in it is the largest of theirs, and each of them separates into columns and rows.
struct Rectangle {
    int halfWidth, halfHeight;
};
constexpr Rectangle kSquare3[] = {{1, 1}};
constexpr Rectangle kSquare5[] = {{2, 2}};
constexpr Rectangle kSquare7[] = {{3, 3}};
constexpr Rectangle kCross3[] = {{1, 0}, {0, 1}};
constexpr Rectangle kDisc5[] = {{2, 1}, {1, 2}};
constexpr Rectangle kDisc7[] = {{3, 1}, {2, 2}, {0, 3}};
constexpr Rectangle kDisc9[] = {{4, 1}, {3, 3}, {0, 4}};

constexpr int kMaxReach = 4;

/// Columns that are worked on at a time, so that their intermediate values stay on the stack.
constexpr int kTile = 1024;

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

/// dst(x, y) for the columns from `left` to `right`.
template <class Pick, const auto& shape, class T>
void pickRow(Plane<const T> src, Plane<T> dst, int y, int left, int right) {
    constexpr Pick pick;
    constexpr int parts = std::size(shape);
    constexpr int reach = shape[parts - 1].halfHeight;
    T columns[parts][kTile + 2 * kMaxReach];  // from column left - kMaxReach on

    // Repeating the edge pixels changes no largest or smallest value, as the windows hold them already.
    const T* above[reach + 1];
    const T* below[reach + 1];
    for (int i = 0; i <= reach; ++i) {
        above[i] = src.row(std::max(y - i, 0));
        below[i] = src.row(std::min(y + i, src.height - 1));
    }
    const int first = std::max(left - kMaxReach, 0), end = std::min(right + kMaxReach, src.width);
    const int shift = kMaxReach - left;
    for (int x = first; x < end; ++x) {
        T value = above[0][x];
        unroll<reach + 1>([&](auto i) {
            value = pick(value, pick(above[i][x], below[i][x]));
            unroll<parts>([&](auto part) {
                if constexpr (shape[part].halfHeight == i) columns[part][x + shift] = value;
            });
        });
    }
    for (auto& column : columns) {
        std::fill_n(column, first + shift, column[first + shift]);
        std::fill(column + end + shift, column + right + kMaxReach + shift, column[end + shift - 1]);
    }

    T* __restrict const out = dst.row(y) + left;
    for (int x = 0; x < right - left; ++x) {
        T value = columns[0][x + kMaxReach];
        unroll<parts>([&](auto part) {
            unroll<2 * shape[part].halfWidth + 1>([&](auto i) {
                value = pick(value, columns[part][x + kMaxReach - shape[part].halfWidth + i]);
            });
        });
        out[x] = value;
    }
}

template <class Pick, const auto& shape, class T>
void pickPlane(QcvParallelPool* pool, Plane<const T> src, Plane<T> dst) {
    forBands(pool, src.height, bands(8), [&](int first, int end, int) {
        for (int left = 0; left < src.width; left += kTile) {
            const int right = std::min(left + kTile, src.width);
            for (int y = first; y < end; ++y) pickRow<Pick, shape>(src, dst, y, left, right);
        }
    });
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

void dilate3x3S32(QcvParallelPool* pool, Plane<const int32_t> src, Plane<int32_t> dst) {
    pickPlane<Largest, kSquare3>(pool, src, dst);
}

}  // namespace tov
