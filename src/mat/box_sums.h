// Sums over square windows in time independent of their size: what boxFilter and its relatives share.
#pragma once

#include <algorithm>

#include "base/buf.h"
#include "base/status.h"
#include "imgproc/parallel/bands.h"

namespace tov {

/// The factor that stands for a division by the window's size, in 1/2^22.
constexpr uint32_t boxReciprocal(int radius) {
    const uint32_t side = 2 * static_cast<uint32_t>(radius) + 1;
    return (1u << 22) / (side * side);
}

namespace detail {

/// The running sums along a row of column sums, channel by channel, the edge columns repeated `radius` times.
template <int C>
void sumAlongRow(const uint32_t* column, int width, int radius, uint32_t* prefix) {
    uint32_t sum[C] = {};
    const auto put = [&](const uint32_t* pixel) {
        for (int c = 0; c < C; ++c) *prefix++ = sum[c] += pixel[c];
    };
    prefix = std::fill_n(prefix, C, 0u);
    for (int i = 0; i < radius; ++i) put(column);
#pragma GCC unroll 8
    for (int x = 0; x < width; x += C) put(column + x);
    for (int i = 0; i < radius; ++i) put(column + width - C);
}

// Rows enter and leave the column sums. These are functions of their own because the compiler vectorises a
// loop only when it sees that the loop doesn't write its own length.
template <class T>
void addRow(const T* in, int width, uint32_t* __restrict column) {
    for (int x = 0; x < width; ++x) column[x] += in[x];
}
template <class T>
void exchangeRows(const T* in, const T* out, int width, uint32_t* __restrict column) {
    for (int x = 0; x < width; ++x) column[x] += static_cast<uint32_t>(in[x] - out[x]);
}

}  // namespace detail

/// Moves a window of (2 radius + 1)^2 pixels over an image of C interleaved channels, given as a plane C
/// times as wide; edge pixels repeat outside. Calls write(y, low, high) for every row: high[x] - low[x], in
/// arithmetic that wraps, is the sum of the window around element x.
template <int C, class T, class Write>
Status forBoxSums(QcvParallelPool* pool, Plane<const T> src, int radius, const Write& write) {
    const int width = src.width;
    const BandRule rule = bandsForRadius(src.height, radius);
    const int64_t perBand = 2 * int64_t{width} + C * (2 * int64_t{radius} + 1);
    const Buf<uint32_t> scratch = Buf<uint32_t>::alloc(rule.count * perBand);
    if (!scratch) return Status::noMemory;

    forBands(pool, src.height, rule, [&](int first, int end, int band) {
        uint32_t* const column = scratch.data() + band * perBand;  // each column's sum over the window's rows
        uint32_t* const prefix = column + width;
        const auto row = [&](int y) { return src.row(std::clamp(y, 0, src.height - 1)); };
        std::fill_n(column, width, 0u);
        for (int y = first - radius; y <= first + radius; ++y) detail::addRow(row(y), width, column);
        for (int y = first;; ++y) {
            detail::sumAlongRow<C>(column, width, radius, prefix);
            write(y, prefix, prefix + C * (2 * radius + 1));
            if (y + 1 >= end) return;
            detail::exchangeRows(row(y + radius + 1), row(y - radius), width, column);
        }
    });
    return Status::ok;
}

}  // namespace tov
