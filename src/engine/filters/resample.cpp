/*
 * Filters a small field in two steps, first down the columns and then along the rows, and keeps
 * full precision in 32 bits between them. Field supplies the wrapped and filled source, and
 * combineRows leaves one extra column on both sides of the tile for the second step. Only toByte
 * rounds, once, at the end.
 */
#include "engine/filters/resample.h"

#include <algorithm>
#include <iterator>

#include "base/numeric.h"
#include "engine/filters/tile.h"

namespace tov {
namespace {

/// Weights of two neighbouring samples, in 1/512.
struct Kernel {
    int first, second;
    int operator()(int a, int b) const { return first * a + second * b; }
};
// Both kernels sum to 512, so flat areas keep their value.
constexpr Kernel kSteep{-93, 605};
constexpr Kernel kGentle{162, 350};

/// The source, continued with `fill` to width x height pixels, over and over in all directions.
struct Field {
    Plane<const uint8_t> src;
    int width, height;
    uint8_t fill;

    int at(int x, int y) const {
        // The added width keeps the remainder from being negative: -1 becomes width - 1.
        x = (x + width) % width;
        y = (y + height) % height;
        return x < src.width && y < src.height ? src.at(x, y) : fill;
    }

    /// The rows `y` and y + 1, combined, from the column before the tile to the one behind it.
    void combineRows(Kernel kernel, int y, Tile tile, Tile::Row<int32_t>& out) const {
        const int upper = (y + height) % height, lower = (y + 1) % height;
        const int end = std::min(tile.end, src.width);
        // Two missing samples combine to (first + second) fill = 512 fill, so columns behind the
        // source are finished here.
        std::fill_n(out, std::size(out), 512 * fill);
        if (upper < src.height && lower < src.height) {
            const uint8_t *const a = src.row(upper), *const b = src.row(lower);
            for (int x = tile.first; x < end; ++x) out[tile.index(x)] = kernel(a[x], b[x]);
        } else {
            for (int x = tile.first; x < end; ++x) out[tile.index(x)] = kernel(at(x, upper), at(x, lower));
        }
        // These two columns may lie across the wrap, as column -1 does at the left edge, so they
        // go through at() and replace what was there.
        for (const int x : {tile.left - 1, tile.right}) {
            out[tile.index(x)] = kernel(at(x, upper), at(x, lower));
        }
    }
};

// Both steps scale by 512, together by 2^18. A sum below 0 stays negative through the shift and is
// clamped to 0.
uint8_t toByte(int sum) { return clampU8(sum >> 18); }

}  // namespace

void resample2xU8(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, uint8_t fill) {
    const Field field{src, dst.width / 2, dst.height / 2, fill};
    forTiles(pool, field.width, field.height, [&](Tile tile, int y) {
        for (const int odd : {0, 1}) {
            Tile::Row<int32_t> rows;
            // Even rows combine y - 1 and y, odd ones y and y + 1; for row 0 the former wraps to
            // the last row.
            field.combineRows(odd ? kGentle : kSteep, y - 1 + odd, tile, rows);
            uint8_t* __restrict const out = dst.row(2 * y + odd);
            for (int x = tile.left; x < tile.right; ++x) {
                const int32_t* const at = rows + tile.index(x);
                out[2 * x] = toByte(kSteep(at[-1], at[0]));
                out[2 * x + 1] = toByte(kGentle(at[0], at[1]));
            }
        }
    });
}

void resample1xU8(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, uint8_t fill) {
    const Field field{src, dst.width, dst.height, fill};
    forTiles(pool, field.width, field.height, [&](Tile tile, int y) {
        Tile::Row<int32_t> rows;
        field.combineRows(kSteep, y - 1, tile, rows);
        uint8_t* __restrict const out = dst.row(y);
        for (int x = tile.left; x < tile.right; ++x) {
            // The steep kernel looks back only, so column 0 uses the wrapped column to its left.
            out[x] = toByte(kSteep(rows[tile.index(x) - 1], rows[tile.index(x)]));
        }
    });
}

}  // namespace tov
