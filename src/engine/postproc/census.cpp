/*
 * Turns the pixels of a region into 32-bit codes of comparisons with their neighbours. Tables of
 * offsets, built at compile time, fix which neighbours are asked and which bit each answer gets. A
 * pass gives bands of output rows to the pool; each row collects pointers to its source rows and
 * then fills its span, in groups of 32 pixels or one by one when it is short. Gradient codes have
 * a row function of their own, which asks two questions per neighbour. Nothing is carried from one
 * row to the next, so rows may be made in any order.
 */
#include "engine/postproc/census.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/vec.h"
#include "engine/postproc/spans.h"

namespace tov {
namespace {

struct Offset {
    int y, x;
};

/// `count` neighbours of a window in reading order, from its first one.
template <size_t count>
constexpr std::array<Offset, count> readingOrder(int radiusY, int radiusX) {
    // The outer loop ends when `count` offsets are found, not at the window's last row, so a count
    // beyond the window would run on below it. readingOrder<12>(2, 2) takes ten offsets from rows
    // -2 and -1, then (0, -2) and (0, -1).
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
    // Rows are mirrored but keep their columns, while the pixel's own row is turned from left to
    // right: (-2, -1) becomes (2, -1), and (0, -2) becomes (0, 2).
    for (Offset& o : upper) o = {-o.y, o.y == 0 ? -o.x : o.x};
    return upper;
}

constexpr auto kAll5x5 = readingOrder<24>(2, 2);
constexpr auto kUpper5x5 = readingOrder<12>(2, 2);
constexpr auto kLower5x5 = flipped(kUpper5x5);
// Four rows of 7 and 3 pixels to the left make 31, the most that a code can hold while bit 0 stays
// free.
constexpr auto kUpper9x7 = readingOrder<31>(4, 3);
constexpr auto kLower9x7 = flipped(kUpper9x7);

/// The rows around one row of a window into a padded image, as far as there is padding.
template <class T, int kReach>
struct RowsAround {
    const T* rows[2 * kReach + 1];

    RowsAround(Plane<const T> src, int y) {
        // Near the window's top and bottom these pointers leave it, so kReach rows of padding must
        // exist there.
        for (int i = -kReach; i <= kReach; ++i) rows[kReach + i] = src.row(y + i);
    }
    const T* operator[](int dy) const { return rows[kReach + dy]; }
};

/// One pixel: bit by bit, the first neighbour on top.
template <const auto& neighbours, class Rows>
uint32_t codeAt(const Rows& src, int x) {
    uint32_t code = 0;
    // The shift after each answer leaves bit 0 empty: of 24 neighbours the first ends in bit 24
    // and the last in bit 1.
    for (const Offset n : neighbours) code = (code | (src[n.y][x + n.x] < src[0][x])) << 1;
    return code;
}

/// The same for 32 pixels. Bits are gathered in bytes, eight neighbours at a time, before the codes need
/// their wider lanes.
template <const auto& neighbours, class Rows>
void codeGroup(const Rows& src, int x, uint32_t* out) {
    constexpr size_t count = neighbours.size();
    const auto centre = load<u8x32>(src[0] + x);
    uint8_t bytes[(count + 7) / 8][32];
    for (size_t k = 0; k < count; k += 8) {
        u8x32 notDarker{};
        for (size_t i = k; i < std::min(k + 8, count); ++i) {
            const auto neighbour = load<u8x32>(src[neighbours[i].y] + x + neighbours[i].x);
            // Doubling moves the earlier answers up by one bit. A byte takes eight at most, so
            // none is pushed out at the top.
            notDarker = notDarker + notDarker - (u8x32)(neighbour >= centre);  // set lanes are -1
        }
        store(bytes[k / 8], notDarker);
    }
    // The bytes hold the opposite of codeAt's answer; flipping the low `count` bits makes both
    // paths agree. 31 neighbours arrive as 8, 8, 8 and 7 bits, and a count of 32 would overflow
    // this shift.
    constexpr uint32_t kAll = (uint32_t{1} << count) - 1;
    for (int i = 0; i < 32; ++i) {
        uint32_t notDarker = 0;
        for (size_t k = 0; k < count; k += 8)
            notDarker = notDarker << std::min<size_t>(count - k, 8) | bytes[k / 8][i];
        out[i] = (notDarker ^ kAll) << 1;
    }
}

template <const auto& neighbours, class Rows>
void codeRow(const Rows& src, Range span, uint32_t* out) {
    if (span.length() < 32) {
        for (int x = span.begin; x < span.end; ++x) out[x] = codeAt<neighbours>(src, x);
        return;
    }
    // The last group may overlap the one before.
    for (int x = span.begin; x < span.end; x += 32) {
        // In a span from 0 to 40 the second group starts at 8 instead of 32. It writes columns 8
        // to 31 again with equal codes and nothing beyond the span.
        const int first = std::min(x, span.end - 32);
        codeGroup<neighbours>(src, first, out + first);
    }
}

// The index sequence unrolls the neighbours into one expression. Bit 0 is free before each step,
// so the addition puts the brightness answer there; the shift takes it to bit 2, and the gradient
// answer goes into bit 1. After twelve steps the first neighbour has bits 24 and 23.
template <const auto& neighbours, size_t... k>
void gradientCodeRow(const RowsAround<uint8_t, 2>& src, const RowsAround<int16_t, 2>& gradient,
                     const int16_t* mean, Range span, uint32_t* __restrict out, std::index_sequence<k...>) {
    const uint8_t* const centre = src[0];
    const int16_t* const slope = gradient[0];
    for (int x = span.begin; x < span.end; ++x) {
        // A negative product means opposite sides of the mean. A gradient equal to the mean gives
        // 0 and counts as the same side.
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
            const RowsAround<uint8_t, 2> rows(src, region.sourceRow(y));
            codeRow<kAll5x5>(rows, region.span(y), dst.row(y));
        }
    });
}

void censusTransformDualMT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint32_t> upper,
                           Plane<uint32_t> lower, const Region& region) {
    forBands(pool, region.height, splitRowsByWork(region), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const RowsAround<uint8_t, 4> rows(src, region.sourceRow(y));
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
            // Inputs are read at the source row and codes written at the output row; with a row
            // list the two differ.
            const int source = region.sourceRow(y);
            const RowsAround<uint8_t, 2> rows(src, source);
            const RowsAround<int16_t, 2> slopes(gradient, source);
            const int16_t* const means = mean.row(source);
            gradientCodeRow<kUpper5x5>(rows, slopes, means, region.span(y), upper.row(y), twelve);
            gradientCodeRow<kLower5x5>(rows, slopes, means, region.span(y), lower.row(y), twelve);
        }
    });
}

}  // namespace tov
