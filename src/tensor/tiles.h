// The matrix product that convolutions, deconvolutions and dense layers share. Sums stay in registers for a
// tile of four rows and 24 columns.
#pragma once

#include <algorithm>

#include "tensor/lanes.h"

namespace tov {

inline constexpr int kTileRows = 4;
inline constexpr int kTileVectors = 24 / kLanes;
/// Columns and depth of the right factor that are worked on at a time: they stay in the cache while all rows
/// of the left one pass.
inline constexpr int kBlockColumns = 96;
inline constexpr int kBlockDepth = 128;
/// 2 KB: between rows a multiple of this apart, caches of phones have room for few.
inline constexpr int kColliding = 512;

/// A row-major matrix without a size.
struct Rows {
    const float* data;
    ptrdiff_t pitch;

    const float* row(int k) const { return data + k * pitch; }
    Rows from(int column) const { return {data + column, pitch}; }
    /// The `v`th vector of row k, and where its products go.
    Lanes at(int k, int v) const { return load<Lanes>(row(k) + v * kLanes); }
    ptrdiff_t place(int v) const { return v * kLanes; }
};

/// Up to a tile's vectors of columns, from anywhere and to anywhere.
struct ScatteredVectors {
    const ptrdiff_t* rows;  ///< from the first one
    const float* from[kTileVectors];
    ptrdiff_t to[kTileVectors];

    Lanes at(int k, int v) const { return load<Lanes>(from[v] + rows[k]); }
    ptrdiff_t place(int v) const { return to[v]; }
};

/// What a product starts from. With neither it is 0.
struct Start {
    bool sum = false;             ///< the result as it stands
    const float* rows = nullptr;  ///< one value for each row
};

/// r += a b, for M rows and V vectors of columns.
template <Rounding R, int M, int V, class Right>
void multiplyTile(int depth, Rows a, Right b, Start start, float* r, ptrdiff_t pitch) {
    Lanes sum[M][V];
    TOV_UNROLL for (int m = 0; m < M; ++m) {
        TOV_UNROLL for (int v = 0; v < V; ++v) {
            sum[m][v] = start.sum ? load<Lanes>(r + m * pitch + b.place(v))
                                  : lanesOf(start.rows ? start.rows[m] : 0.0f);
        }
    }
    for (int k = 0; k < depth; ++k) {
        Lanes column[V];
        TOV_UNROLL for (int v = 0; v < V; ++v) column[v] = b.at(k, v);
        TOV_UNROLL for (int m = 0; m < M; ++m) {
            const Lanes factor = lanesOf(a.row(m)[k]);
            TOV_UNROLL for (int v = 0; v < V; ++v) {
                sum[m][v] = multiplyAdd<R>(factor, column[v], sum[m][v]);
            }
        }
    }
    TOV_UNROLL for (int m = 0; m < M; ++m) {
        TOV_UNROLL for (int v = 0; v < V; ++v) store(r + m * pitch + b.place(v), sum[m][v]);
    }
}

/// The same for numbers of rows and vectors that are known only now.
template <Rounding R, int M = kTileRows, int V = kTileVectors, class Right>
void multiplyVectors(int rows, int vectors, int depth, Rows a, const Right& b, Start start, float* r,
                     ptrdiff_t pitch) {
    if constexpr (M > 1) {
        if (rows < M) return multiplyVectors<R, M - 1, V>(rows, vectors, depth, a, b, start, r, pitch);
    }
    if constexpr (V > 1) {
        if (vectors < V) return multiplyVectors<R, M, V - 1>(rows, vectors, depth, a, b, start, r, pitch);
    }
    multiplyTile<R, M, V>(depth, a, b, start, r, pitch);
}

/// The same for up to a tile's columns. `b` is readable up to whole vectors, `r` is written for `columns`
/// only.
template <Rounding R>
void multiplyPart(int rows, int columns, int depth, Rows a, Rows b, Start start, float* r, ptrdiff_t pitch) {
    const int vectors = (columns + kLanes - 1) / kLanes;
    if (columns % kLanes == 0) return multiplyVectors<R>(rows, vectors, depth, a, b, start, r, pitch);

    constexpr int kWide = kTileVectors * kLanes;
    float whole[kTileRows][kWide] = {};
    for (int m = 0; m < rows && start.sum; ++m) std::copy_n(r + m * pitch, columns, whole[m]);
    multiplyVectors<R>(rows, vectors, depth, a, b, start, whole[0], kWide);
    for (int m = 0; m < rows; ++m) std::copy_n(whole[m], columns, r + m * pitch);
}

/// The same rows kBlockColumns apart, up to whole vectors.
inline Rows copied(Rows from, int depth, int width, float* to) {
    for (int k = 0; k < depth; ++k) {
        for (int x = 0; x < width; x += kLanes) {
            store(to + k * kBlockColumns + x, load<Lanes>(from.row(k) + x));
        }
    }
    return {to, kBlockColumns};
}

/// r = a b + start, summed in the order of k. `columns(k, depth, n, width, buffer)` gives the part of b from
/// (k, n) on as Rows, either in place or copied to `buffer`, where rows lie kBlockColumns apart. Up to whole
/// vectors it must be readable and free of traps such as denormals.
template <Rounding R, class Columns>
void multiplyColumns(int rows, int depth, int width, Rows a, const float* start, Columns&& columns, float* r,
                     ptrdiff_t pitch) {
    alignas(64) float buffer[kBlockDepth * kBlockColumns];
    for (int n = 0; n < width; n += kBlockColumns) {
        const int wide = std::min(kBlockColumns, width - n);
        int k = 0;
        do {
            const int deep = std::min(kBlockDepth, depth - k);
            Rows b = columns(k, deep, n, wide, buffer);
            // Such rows share places in the cache and would push each other out before the next rows of a
            // need them.
            if (b.pitch % kColliding == 0 && rows > kTileRows) b = copied(b, deep, wide, buffer);
            for (int m = 0; m < rows; m += kTileRows) {
                for (int x = 0; x < wide; x += kTileVectors * kLanes) {
                    multiplyPart<R>(std::min(kTileRows, rows - m), std::min(kTileVectors * kLanes, wide - x),
                                    deep, {a.row(m) + k, a.pitch}, b.from(x),
                                    {k > 0, start ? start + m : nullptr}, r + m * pitch + n + x, pitch);
                }
            }
            k += deep;
        } while (k < depth);
    }
}

}  // namespace tov
