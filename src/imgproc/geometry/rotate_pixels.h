// Turns an image of N-byte pixels by quarter turns, every pixel copied whole.
//
//     rotatePixels<2>(pool, nv21Chroma, turned, Turn::quarter);
#pragma once

#include <algorithm>
#include <array>
#include <cstring>
#include <type_traits>
#include <utility>

#include "base/plane.h"
#include "base/vec.h"
#include "imgproc/parallel/bands.h"

namespace tov {

/// Clockwise, in degrees.
enum class Turn : int { quarter = 90, half = 180, threeQuarters = 270 };

namespace detail {

/// The integer that holds a pixel in a vector; three bytes take the place of four.
template <int N>
using PixelLane = std::conditional_t<N == 1, uint8_t, std::conditional_t<N == 2, uint16_t, uint32_t>>;

template <class V, int... I>
inline V zipLow(V a, V b, std::integer_sequence<int, I...>) {
    constexpr int n = sizeof...(I);
    return __builtin_shufflevector(a, b, (I / 2 + I % 2 * n)...);
}
template <class V, int... I>
inline V zipHigh(V a, V b, std::integer_sequence<int, I...>) {
    constexpr int n = sizeof...(I);
    return __builtin_shufflevector(a, b, (n / 2 + I / 2 + I % 2 * n)...);
}

/// A square of pixels, as many in a row as a vector of 16 bytes has lanes for.
template <int N>
struct Block {
    static constexpr int side = 16 / sizeof(PixelLane<N>);
    using Row = Vec<PixelLane<N>, side>;

    static Row loadRow(const uint8_t* p) {
        if constexpr (N != 3) return load<Row>(p);
        // Twelve bytes in two numbers: through memory the vector would wait for them.
        const u8x16 packed =
            reinterpret_cast<u8x16>(Vec<uint64_t, 2>{load<uint64_t>(p), load<uint32_t>(p + 8)});
        return reinterpret_cast<Row>(
            __builtin_shufflevector(packed, packed, 0, 1, 2, 15, 3, 4, 5, 15, 6, 7, 8, 15, 9, 10, 11, 15));
    }
    static void storeRow(uint8_t* p, Row row) {
        if constexpr (N != 3) return store(p, row);
        const u8x16 wide = reinterpret_cast<u8x16>(row);
        const auto packed = reinterpret_cast<Vec<uint64_t, 2>>(
            __builtin_shufflevector(wide, wide, 0, 1, 2, 4, 5, 6, 8, 9, 10, 12, 13, 14, 3, 7, 11, 15));
        store(p, packed[0]);
        store(p + 8, static_cast<uint32_t>(packed[1]));
    }

    /// Writes pixel (x, y) of `src` to (y, x) of `dst`; the strides may be negative.
    static void transpose(const uint8_t* src, ptrdiff_t srcStride, uint8_t* dst, ptrdiff_t dstStride) {
        constexpr auto lanes = std::make_integer_sequence<int, side>{};
        std::array<Row, side> rows, next;
        for (int i = 0; i < side; ++i) rows[i] = loadRow(src + i * srcStride);
        // Interleaving the upper with the lower half moves one bit of the row number into the column
        // number; after log2(side) rounds they have changed places.
        for (int round = 1; round < side; round *= 2) {
            for (int i = 0; i < side / 2; ++i) {
                next[2 * i] = zipLow(rows[i], rows[i + side / 2], lanes);
                next[2 * i + 1] = zipHigh(rows[i], rows[i + side / 2], lanes);
            }
            rows = next;
        }
        for (int i = 0; i < side; ++i) storeRow(dst + i * dstStride, rows[i]);
    }
};

/// Transposes width x height pixels. Works through strips of source rows so narrow that the lines that a
/// strip touches stay in the cache until they are used up.
template <int N>
void transposePixels(const uint8_t* src, ptrdiff_t srcStride, int width, int height, uint8_t* dst,
                     ptrdiff_t dstStride) {
    constexpr int side = Block<N>::side, strip = 64;
    const int wholeWidth = width / side * side, wholeHeight = height / side * side;
    const auto copyOneByOne = [&](int x0, int x1, int y0, int y1) {
        for (int x = x0; x < x1; ++x) {
            for (int y = y0; y < y1; ++y) {
                std::memcpy(dst + x * dstStride + N * y, src + y * srcStride + N * x, N);
            }
        }
    };
    for (int top = 0; top < wholeHeight; top += strip) {
        const int bottom = std::min(top + strip, wholeHeight);
        for (int x = 0; x < wholeWidth; x += side) {
            for (int y = top; y < bottom; y += side) {
                Block<N>::transpose(src + y * srcStride + N * x, srcStride, dst + x * dstStride + N * y,
                                    dstStride);
            }
        }
        copyOneByOne(wholeWidth, width, top, bottom);
    }
    copyOneByOne(0, width, wholeHeight, height);
}

}  // namespace detail

/// Writes the row's `width` pixels in reverse order. The rows don't overlap.
template <int N>
void mirrorRow(const uint8_t* __restrict src, int width, uint8_t* __restrict dst) {
    const uint8_t* const last = src + N * (width - 1);
    for (int x = 0; x < width; ++x) std::memcpy(dst + N * x, last - N * x, N);
}

/// Turns `src`, whose rows are N bytes for each pixel, into `dst`. That has the same size for a half turn,
/// and as many pixels in a row as `src` has rows otherwise, and the other way round. The planes don't
/// overlap.
template <int N>
void rotatePixels(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, Turn turn) {
    const int width = src.width / N, height = src.height;
    if (turn == Turn::half) {
        forBands(pool, height, bands(8), [&](int first, int end, int) {
            for (int y = first; y < end; ++y) mirrorRow<N>(src.row(y), width, dst.row(height - 1 - y));
        });
        return;
    }
    // Turning is transposing after the source rows, or before the destination rows, change their order. Bands
    // take source columns, so that each writes whole rows of its own.
    forBands(pool, width, BandRule{8, 16}, [&](int first, int end, int) {
        const uint8_t* const columns = src.data + N * first;
        if (turn == Turn::quarter) {
            detail::transposePixels<N>(columns + (height - 1) * src.pitch, -src.pitch, end - first, height,
                                       dst.row(first), dst.pitch);
        } else {
            detail::transposePixels<N>(columns, src.pitch, end - first, height, dst.row(width - 1 - first),
                                       -dst.pitch);
        }
    });
}

}  // namespace tov
