/*
 * Averages the square window of side 2 radius + 1 around each pixel, edge pixels repeated, at a
 * cost per pixel that doesn't grow with the radius. Each band sums the columns of its first
 * window, then moves down a row at a time by adding the row that enters and subtracting the one
 * that leaves. Prefix sums over the columns turn these into window sums. Rows are read again when
 * they leave the window, so `dst` must not overlap `src`.
 */
#include "engine/mat/box_filter.h"

#include <algorithm>

#include "base/buf.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// The sums of one band: `column` holds each column's sum over the window's rows; `prefix` runs over the
/// columns, the edge ones repeated, so that a window's sum is the difference of two entries.
struct Sums {
    uint32_t* column;
    uint32_t* prefix;

    // Width entries for `column`, and width + 2 radius + 1 for `prefix`, which starts with a zero.
    static int64_t size(int width, int radius) { return 2 * int64_t{width} + 2 * int64_t{radius} + 1; }
};

void addRow(const uint8_t* row, int width, uint32_t* column) {
    for (int x = 0; x < width; ++x) column[x] += row[x];
}

void exchangeRow(const uint8_t* add, const uint8_t* remove, int width, uint32_t* column) {
    // A negative difference wraps around as unsigned, and the addition wraps back: 1000 + (10 -
    // 250) gives 760.
    for (int x = 0; x < width; ++x) column[x] += static_cast<uint32_t>(add[x] - remove[x]);
}

void writeRow(const Sums& sums, int width, int radius, uint8_t* out) {
    uint32_t* prefix = sums.prefix;
    uint32_t sum = 0;
    *prefix++ = 0;
    for (int i = 0; i < radius; ++i) *prefix++ = sum += sums.column[0];
    for (int x = 0; x < width; ++x) *prefix++ = sum += sums.column[x];
    for (int i = 0; i < radius; ++i) *prefix++ = sum += sums.column[width - 1];

    const uint32_t side = 2 * static_cast<uint32_t>(radius) + 1;
    // Dividing by multiplication: for radius 1 this is 4194304 / 9 = 466033, and nine pixels of
    // 255 give 2295 * 466033, which rounds to 255 after the shift. Rounding the reciprocal down
    // keeps the product within 255 * 2^22, so 32 bits suffice.
    const uint32_t reciprocal = (1u << 22) / (side * side);
    const uint32_t* const right = sums.prefix + side;
    for (int x = 0; x < width; ++x) {
        out[x] = static_cast<uint8_t>(((right[x] - sums.prefix[x]) * reciprocal + (1u << 21)) >> 22);
    }
}

void boxFilterRows(Plane<const uint8_t> src, Plane<uint8_t> dst, int first, int end, int radius,
                   const Sums& sums) {
    const auto source = [&](int y) { return src.row(std::clamp(y, 0, src.height - 1)); };
    std::fill_n(sums.column, src.width, 0u);
    for (int y = first - radius; y <= first + radius; ++y) addRow(source(y), src.width, sums.column);
    for (int y = first;; ++y) {
        writeRow(sums, src.width, radius, dst.row(y));
        // Leaves before the exchange, since no row of this band needs the next window.
        if (y + 1 >= end) return;
        exchangeRow(source(y + radius + 1), source(y - radius), src.width, sums.column);
    }
}

}  // namespace

Status boxFilter(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, int radius) {
    const BandRule rule = bandsForRadius(src.height, radius);
    const int64_t perBand = Sums::size(src.width, radius);
    const Buf<uint32_t> scratch = Buf<uint32_t>::alloc(rule.count * perBand);
    if (!scratch) return Status::noMemory;
    forBands(pool, src.height, rule, [&](int first, int end, int band) {
        uint32_t* const mine = scratch.data() + band * perBand;
        boxFilterRows(src, dst, first, end, radius, {mine, mine + src.width});
    });
    return Status::ok;
}

}  // namespace tov
