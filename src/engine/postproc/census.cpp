#include "engine/postproc/census.h"

#include <array>
#include <utility>

#include "engine/postproc/spans.h"

namespace tov {
namespace {

struct Offset {
    int y, x;
};

/// `count` neighbours of a window in reading order, from its first one.
template <size_t count>
constexpr std::array<Offset, count> readingOrder(int radiusY, int radiusX) {
    std::array<Offset, count> all{};
    size_t n = 0;
    for (int y = -radiusY; n < count; ++y) {
        for (int x = -radiusX; x <= radiusX && n < count; ++x) {
            if (y != 0 || x != 0) all[n++] = {y, x};
        }
    }
    return all;
}

/// The lower half of a window: as far down as the upper half goes up, and to the right from the farthest.
template <size_t count>
constexpr std::array<Offset, count> flipped(std::array<Offset, count> upper) {
    for (Offset& o : upper) o = {-o.y, o.y == 0 ? -o.x : o.x};
    return upper;
}

constexpr auto kAll5x5 = readingOrder<24>(2, 2);
constexpr auto kUpper5x5 = readingOrder<12>(2, 2);
constexpr auto kLower5x5 = flipped(kUpper5x5);
constexpr auto kUpper9x7 = readingOrder<31>(4, 3);
constexpr auto kLower9x7 = flipped(kUpper9x7);

/// The rows around one row of a window into a padded image.
template <class T>
struct RowsAround {
    static constexpr int kReach = 4;
    const T* rows[2 * kReach + 1];

    RowsAround(Plane<const T> src, int y) {
        for (int i = -kReach; i <= kReach; ++i) rows[kReach + i] = src.row(y + i);
    }
    const T* operator[](int dy) const { return rows[kReach + dy]; }
};

/// The neighbours are spelled out by a fold because the compiler vectorises a loop over x only when no loop
/// is left inside.
template <const auto& neighbours, size_t... k>
void codeRow(const RowsAround<uint8_t>& src, Range span, uint32_t* __restrict out,
             std::index_sequence<k...>) {
    const uint8_t* const centre = src[0];
    for (int x = span.begin; x < span.end; ++x) {
        uint32_t code = 0;
        ((code = (code | (src[neighbours[k].y][x + neighbours[k].x] < centre[x])) << 1), ...);
        out[x] = code;
    }
}

template <const auto& neighbours>
void codeRow(const RowsAround<uint8_t>& src, Range span, uint32_t* out) {
    codeRow<neighbours>(src, span, out, std::make_index_sequence<neighbours.size()>());
}

template <const auto& neighbours, size_t... k>
void gradientCodeRow(const RowsAround<uint8_t>& src, const RowsAround<int16_t>& gradient, const int16_t* mean,
                     Range span, uint32_t* __restrict out, std::index_sequence<k...>) {
    const uint8_t* const centre = src[0];
    const int16_t* const slope = gradient[0];
    for (int x = span.begin; x < span.end; ++x) {
        const int side = slope[x] - mean[x];
        uint32_t code = 0;
        ((code = (code + (src[neighbours[k].y][x + neighbours[k].x] >= centre[x])) << 2 |
                 uint32_t{(gradient[neighbours[k].y][x + neighbours[k].x] - mean[x]) * side < 0} << 1),
         ...);
        out[x] = code;
    }
}

}  // namespace

void censusTransformMT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint32_t> dst,
                       const Region& region) {
    forBands(pool, region.height, splitRowsByWork(region), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            codeRow<kAll5x5>({src, region.sourceRow(y)}, region.span(y), dst.row(y));
        }
    });
}

void censusTransformDualMT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint32_t> upper,
                           Plane<uint32_t> lower, const Region& region) {
    forBands(pool, region.height, splitRowsByWork(region), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const RowsAround<uint8_t> rows(src, region.sourceRow(y));
            codeRow<kUpper9x7>(rows, region.span(y), upper.row(y));
            codeRow<kLower9x7>(rows, region.span(y), lower.row(y));
        }
    });
}

void censusGradientSignMT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<const int16_t> gradient,
                          Plane<const int16_t> mean, Plane<uint32_t> upper, Plane<uint32_t> lower,
                          const Region& region) {
    constexpr auto twelve = std::make_index_sequence<12>();
    forBands(pool, region.height, splitRowsByWork(region), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const int source = region.sourceRow(y);
            const RowsAround<uint8_t> rows(src, source);
            const RowsAround<int16_t> slopes(gradient, source);
            const int16_t* const means = mean.row(source);
            gradientCodeRow<kUpper5x5>(rows, slopes, means, region.span(y), upper.row(y), twelve);
            gradientCodeRow<kLower5x5>(rows, slopes, means, region.span(y), lower.row(y), twelve);
        }
    });
}

}  // namespace tov
