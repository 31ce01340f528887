// The accumulator of the mean filters. A square window moves down the image; for all its places in a row the
// accumulator gives the sums in time independent of the window's size.
//
// It has one entry for each column of the row with `radius` copies of the edge pixels on both sides, and one
// more: entry j sums the first j columns over the window's rows. The window around column x then sums to
// sums[x + 2 radius + 1] - sums[x]. Entries wrap in 32 bits, the differences don't.
#pragma once

#include <cstdint>

#include "base/vec.h"

namespace tov {

constexpr int64_t windowSumsSize(int width, int radius) { return int64_t{width} + 2 * int64_t{radius} + 1; }

namespace detail {

/// sums[j + 1] += differences[0] + ... + differences[j], continued from `running`; returns the last sum.
template <class Difference>
inline uint32_t addRunningSum(const Difference& difference, int count, uint32_t running, uint32_t* sums) {
    int x = 0;
    // Eight sums in three steps: each adds the sums that end 1, 2 and 4 columns before.
    for (constexpr i16x8 zero{}; x + 8 <= count; x += 8) {
        i16x8 v = difference.eight(x);
        v += __builtin_shufflevector(zero, v, 7, 8, 9, 10, 11, 12, 13, 14);
        v += __builtin_shufflevector(zero, v, 6, 7, 8, 9, 10, 11, 12, 13);
        v += __builtin_shufflevector(zero, v, 4, 5, 6, 7, 8, 9, 10, 11);
        const u32x8 all = reinterpret_cast<u32x8>(convert<i32x8>(v)) + running;
        store(sums + x, load<u32x8>(sums + x) + all);
        running = all[7];
    }
    for (; x < count; ++x) sums[x] += running += static_cast<uint32_t>(difference.one(x));
    return running;
}

template <class Difference>
inline void addRow(const Difference& difference, int width, int radius, uint32_t* sums) {
    const auto left = static_cast<uint32_t>(difference.one(0));
    const auto right = static_cast<uint32_t>(difference.one(width - 1));
    uint32_t running = 0;
    uint32_t* at = sums + 1;
    for (int i = 0; i < radius; ++i) *at++ += running += left;
    running = addRunningSum(difference, width, running, at);
    at += width;
    for (int i = 0; i < radius; ++i) *at++ += running += right;
}

}  // namespace detail

/// Takes a row into the window.
inline void enterWindow(const uint8_t* row, int width, int radius, uint32_t* sums) {
    struct {
        const uint8_t* row;
        int one(int x) const { return row[x]; }
        i16x8 eight(int x) const { return convert<i16x8>(load<Vec<uint8_t, 8>>(row + x)); }
    } const difference{row};
    detail::addRow(difference, width, radius, sums);
}

/// Moves the window on by one row.
inline void moveWindow(const uint8_t* entering, const uint8_t* leaving, int width, int radius,
                       uint32_t* sums) {
    struct {
        const uint8_t *in, *out;
        int one(int x) const { return in[x] - out[x]; }
        i16x8 eight(int x) const {
            return convert<i16x8>(load<Vec<uint8_t, 8>>(in + x)) -
                   convert<i16x8>(load<Vec<uint8_t, 8>>(out + x));
        }
    } const difference{entering, leaving};
    detail::addRow(difference, width, radius, sums);
}

/// out = (sum R + rounding) >> Shift with R = 2^Shift / (2 radius + 1)^2 rounded down, at every Stride-th
/// byte.
template <int Shift, bool Round, int Stride = 1>
void writeMeans(const uint32_t* __restrict sums, int width, int radius, uint8_t* __restrict out) {
    const uint64_t side = 2 * static_cast<uint64_t>(radius) + 1;
    const auto reciprocal = static_cast<uint32_t>((uint64_t{1} << Shift) / (side * side));
    constexpr uint32_t rounding = Round ? 1u << (Shift - 1) : 0;
    const uint32_t* const right = sums + side;
    for (int x = 0; x < width; ++x) {
        out[Stride * x] = static_cast<uint8_t>(((right[x] - sums[x]) * reciprocal + rounding) >> Shift);
    }
}

}  // namespace tov
