#include "hdr/fusion/pyramid_fusion.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/buf.h"
#include "base/numeric.h"
#include "engine/mat/map_pixels.h"

namespace tov {
namespace {

using Values = Plane<int16_t>;

constexpr int kMostLevels = 32;
constexpr int kSmall = 16;  ///< below this, halves of sides are rounded up, and resampling has to be exact

struct Level {
    int width, height;
    std::array<Values, 2> image, weight;

    bool small() const { return std::min(width, height) < kSmall; }
};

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
void doubleRow(Values src, int y, int width, int16_t* __restrict out) {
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

    Between(int at, int size, int smallerSize) {
        const double place = static_cast<double>(smallerSize) / size * (at + 0.5) - 0.5;
        const int below = static_cast<int>(std::floor(place));
        low = std::max(below, 0);
        high = std::min(below + 1, smallerSize - 1);
        weight = below < 0 ? 0 : static_cast<int>((place - below) * 256);
    }
};

void enlargeRow(Values src, int y, int width, int height, int16_t* out) {
    const Between row(y, height, src.height);
    const int16_t *const upper = src.row(row.low), *const lower = src.row(row.high);
    for (int x = 0; x < width; ++x) {
        const Between column(x, width, src.width);
        const auto mix = [&](const int16_t* p) {
            return p[column.low] * 256 + (p[column.high] - p[column.low]) * column.weight;
        };
        const int top = mix(upper);
        out[x] = static_cast<int16_t>(((mix(lower) - top) * row.weight + top * 256) >> 16);
    }
}

struct Pyramid {
    std::array<Level, kMostLevels> levels;
    int count = 0;
    Buf<int16_t> memory;
    int16_t* spareRows = nullptr;  ///< one for each band
    QcvParallelPool* pool = nullptr;

    Status create(int width, int height, int wanted);
    void open(const std::array<WeightedPlane, 2>& sources);
    void split(int l);
    void join(int l);

    template <class Row>
    void forRows(int rows, const Row& row) const {
        forBands(pool, rows, bands(8), [&](int first, int end, int band) {
            for (int y = first; y < end; ++y) row(y, spareRows + int64_t{band} * levels[0].width);
        });
    }
    void upsampleRow(Values coarse, int y, const Level& fine, int16_t* out) const {
        if (fine.small()) {
            enlargeRow(coarse, y, fine.width, fine.height, out);
        } else {
            doubleRow(coarse, y, fine.width, out);
        }
    }
};

Status Pyramid::create(int width, int height, int wanted) {
    count = std::min(wanted > 0 ? wanted : levelsToSinglePixels(std::min(width, height)), kMostLevels);
    int64_t size = 8 * int64_t{width};
    for (int l = 0; l < count; ++l) {
        levels[l].width = width;
        levels[l].height = height;
        size += 4 * int64_t{width} * height;
        const int up = levels[l].small() ? 1 : 0;
        width = (width + up) / 2;
        height = (height + up) / 2;
    }
    memory = Buf<int16_t>::alloc(size);
    if (!memory) return Status::noMemory;
    int16_t* next = memory.data();
    for (int l = 0; l < count; ++l) {
        Level& level = levels[l];
        for (Values* p : {&level.image[0], &level.image[1], &level.weight[0], &level.weight[1]}) {
            *p = {next, level.width, level.height, ptrdiff_t{level.width} * ptrdiff_t{sizeof(int16_t)}};
            next += int64_t{level.width} * level.height;
        }
    }
    spareRows = next;
    return Status::ok;
}

void Pyramid::open(const std::array<WeightedPlane, 2>& sources) {
    for (size_t i = 0; i < 2; ++i) {
        mapPixels(pool, levels[0].image[i], sources[i].pixels, [](int v) { return 16 * v; });
        mapPixels(pool, levels[0].weight[i], sources[i].weight, [](int v) { return 16 * v; });
    }
}

/// Leaves in level `l` what level l + 1 doesn't show.
void Pyramid::split(int l) {
    const Level &fine = levels[l], &coarse = levels[l + 1];
    forRows(coarse.height, [&](int y, int16_t* spare) {
        for (size_t i = 0; i < 2; ++i) {
            halveRow(fine.image[i], y, spare, coarse.image[i]);
            halveRow(fine.weight[i], y, spare, coarse.weight[i]);
        }
    });
    forRows(fine.height, [&](int y, int16_t* spare) {
        for (size_t i = 0; i < 2; ++i) {
            upsampleRow(coarse.image[i], y, fine, spare);
            int16_t* const row = fine.image[i].row(y);
            for (int x = 0; x < fine.width; ++x) row[x] = static_cast<int16_t>(row[x] - spare[x]);
        }
    });
}

/// Mixes level `l` on top of the mixture below it, into the place of its first image.
void Pyramid::join(int l) {
    const Level& level = levels[l];
    forRows(level.height, [&](int y, int16_t* base) {
        if (l + 1 < count) {
            upsampleRow(levels[l + 1].image[0], y, level, base);
        } else {
            std::fill_n(base, level.width, int16_t{0});
        }
        int16_t* const a = level.image[0].row(y);
        const int16_t *const b = level.image[1].row(y), *const weightA = level.weight[0].row(y),
                             *const weightB = level.weight[1].row(y);
#pragma GCC ivdep
        for (int x = 0; x < level.width; ++x) {
            const int fromA = a[x] + base[x], fromB = b[x] + base[x];
            const int both = weightA[x] + weightB[x];
            const int sum = fromA * weightA[x] + fromB * weightB[x] + (both >> 1);
            // Doubles divide integers exactly, and in vectors.
            const double top = both ? sum : fromB, bottom = both ? both : 1;
            a[x] = static_cast<int16_t>(static_cast<int>(top / bottom));
        }
    });
}

template <class T, class Finish>
Status fuse(QcvParallelPool* pool, const WeightedPlane& a, const WeightedPlane& b, Plane<T> mixture,
            int levels, Finish finish) {
    Pyramid pyramid;
    pyramid.pool = pool;
    TOV_TRY(pyramid.create(mixture.width, mixture.height, levels));
    pyramid.open({a, b});
    for (int l = 0; l + 1 < pyramid.count; ++l) pyramid.split(l);
    for (int l = pyramid.count - 1; l >= 0; --l) pyramid.join(l);
    mapPixels(pool, mixture, pyramid.levels[0].image[0], finish);
    return Status::ok;
}

}  // namespace

Status hdrPyramidFusion(QcvParallelPool* pool, const WeightedPlane& a, const WeightedPlane& b,
                        Plane<int16_t> mixture, int levels) {
    return fuse(pool, a, b, mixture, levels, [](int16_t v) { return v; });
}

Status hdrPyramidFusion(QcvParallelPool* pool, const WeightedPlane& a, const WeightedPlane& b,
                        Plane<uint8_t> mixture, int levels) {
    return fuse(pool, a, b, mixture, levels, [](int v) { return clampU8((v + 8) >> 4); });
}

}  // namespace tov
