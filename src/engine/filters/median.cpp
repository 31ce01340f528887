/*
 * Computes medians of small windows by exchanges and of larger ones with a histogram per band. The
 * 3 x 3 and 5 x 5 paths first sort each column of a tile, then repeat the outermost columns past
 * the image edge, and only then combine neighbouring columns, so that one sorted column serves
 * several pixels. The two neighbour passes need no tiles and work on whole rows with minima and
 * maxima. In the banded loops a pixel depends on source values alone, so the order of the bands
 * doesn't matter.
 */
#include "engine/filters/median.h"

#include <algorithm>
#include <iterator>

#include "base/order.h"
#include "engine/filters/tile.h"
#include "engine/filters/unroll.h"
#include "engine/filters/window_histogram.h"

namespace tov {
namespace {

/// Puts the lower value into v[a] and the higher one into v[b], for each pair (a, b) in turn.
template <const auto& pairs>
void exchange(uint8_t* v) {
    // The pairs must run in their given order, as later ones build on earlier results. A pair may
    // name the higher place first: {19, 15} leaves the lower value in v[19].
    unroll<std::size(pairs)>([&](auto i) {
        constexpr int a = pairs[i][0], b = pairs[i][1];
        // Kept aside because v[a] is still needed for the higher value.
        const uint8_t low = lower(v[a], v[b]);
        v[b] = higher(v[a], v[b]);
        v[a] = low;
    });
}

// Sorts any five values, the lowest into v[0].
constexpr int kSortFive[][2] = {{0, 1}, {3, 4}, {2, 4}, {2, 3}, {0, 3}, {0, 2}, {1, 4}, {1, 3}, {1, 2}};

/// Brings the median of 5 x 5 values to place 12 when v[5 i + j] is the i-th lowest of column j. Found by a
/// random search for few operations; of many exchanges only one half matters, and the compiler drops the
/// other. A test tries all the patterns of zeros and ones, which proves it.
constexpr int kMedianOfSortedColumns[][2] = {
    {19, 15}, {12, 13}, {8, 7},   {14, 10}, {24, 20}, {13, 11}, {7, 20},  {18, 17}, {2, 3},
    {8, 14},  {18, 10}, {3, 19},  {14, 18}, {10, 17}, {5, 9},   {16, 19}, {4, 0},   {6, 10},
    {2, 0},   {1, 4},   {16, 9},  {7, 18},  {5, 13},  {16, 22}, {21, 18}, {22, 23}, {16, 12},
    {13, 12}, {12, 15}, {19, 22}, {6, 14},  {14, 0},  {4, 7},   {9, 11},  {21, 9},  {19, 12},
    {10, 24}, {21, 19}, {14, 3},  {13, 3},  {10, 0},  {7, 3},   {12, 0},  {10, 21}, {21, 19},
    {3, 19},  {21, 7},  {12, 9},  {3, 12},  {12, 7},  {3, 12}};

// Sorts each column of three, then takes the middle of three candidates: the highest low, the
// median of the mids and the lowest high. For the columns (1, 5, 9), (2, 3, 4) and (6, 7, 8) these
// are 6, 5 and 4, and the median of all nine is 5.
void median3x3Row(Plane<const uint8_t> src, Plane<uint8_t> dst, Tile tile, int y, int channels) {
    const uint8_t* const above = src.row(std::max(y - 1, 0));
    const uint8_t* const at = src.row(y);
    const uint8_t* const below = src.row(std::min(y + 1, src.height - 1));
    Tile::Row<uint8_t> low, mid, high;  // of each column
    for (int x = tile.first; x < tile.end; ++x) {
        const uint8_t a = above[x], b = at[x], c = below[x];
        low[tile.index(x)] = lower(lower(a, b), c);
        mid[tile.index(x)] = middle(a, b, c);
        high[tile.index(x)] = higher(higher(a, b), c);
    }
    // Must follow the loop above, since the margins are copied from columns it has filled. The
    // step of `channels` keeps each margin value in its own channel: with 3 channels, column -1
    // takes the value of column 2.
    tile.repeatEdges<uint8_t>(low, channels);
    tile.repeatEdges<uint8_t>(mid, channels);
    tile.repeatEdges<uint8_t>(high, channels);

    uint8_t* __restrict const out = dst.row(y);
    for (int x = tile.left; x < tile.right; ++x) {
        // Offsets count bytes from x, so a tile may start in the middle of a pixel and still
        // compare equal channels.
        const int l = tile.index(x) - channels, c = tile.index(x), r = tile.index(x) + channels;
        out[x] = middle(higher(higher(low[l], low[c]), low[r]), middle(mid[l], mid[c], mid[r]),
                        lower(lower(high[l], high[c]), high[r]));
    }
}

/// More channels than a tile has room for at its sides.
void median3x3Wide(Plane<const uint8_t> src, Plane<uint8_t> dst, int y, int channels) {
    const uint8_t* const rows[] = {src.row(std::max(y - 1, 0)), src.row(y),
                                   src.row(std::min(y + 1, src.height - 1))};
    for (int x = 0; x < src.width; ++x) {
        uint8_t v[9];
        // Where there is no pixel to the left or right, the column itself stands in, which repeats
        // the edge within its channel.
        const int columns[] = {x < channels ? x : x - channels, x,
                               x + channels < src.width ? x + channels : x};
        for (int i = 0; i < 9; ++i) v[i] = rows[i / 3][columns[i % 3]];
        // Only v[4] has to be in its sorted place; the others are merely split into lower and
        // higher ones.
        std::nth_element(v, v + 4, v + 9);
        dst.at(x, y) = v[4];
    }
}

void median5x5Row(Plane<const uint8_t> src, Plane<uint8_t> dst, Tile tile, int y) {
    const uint8_t* rows[5];
    // Rows beyond the image become the nearest edge row: at y = 0 the five rows are 0, 0, 0, 1, 2
    // if the image has that many.
    for (int i = 0; i < 5; ++i) rows[i] = src.row(std::clamp(y + i - 2, 0, src.height - 1));
    Tile::Row<uint8_t> sorted[5];  // the values of each column, the lowest first
    for (int x = tile.first; x < tile.end; ++x) {
        uint8_t v[5];
        unroll<5>([&](auto i) { v[i] = rows[i][x]; });
        // kMedianOfSortedColumns holds only for sorted columns, so this step can't be left out.
        exchange<kSortFive>(v);
        unroll<5>([&](auto i) { sorted[i][tile.index(x)] = v[i]; });
    }
    for (auto& row : sorted) tile.repeatEdges<uint8_t>(row);

    uint8_t* __restrict const out = dst.row(y);
    for (int x = tile.left; x < tile.right; ++x) {
        uint8_t v[25];
        // Lays the values out as the exchanges expect: i = 7 reads the second lowest value of
        // column x itself, i = 5 that of column x - 2.
        unroll<25>([&](auto i) { v[i] = sorted[i / 5][tile.index(x) + i % 5 - 2]; });
        exchange<kMedianOfSortedColumns>(v);
        out[x] = v[12];
    }
}

void slideRows(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, int radius) {
    forBands(pool, src.height, bands(8), [&](int first, int end, int) {
        // Made inside the band, so that bands running at the same time don't share a window.
        WindowHistogram window(src, radius);
        for (int y = first; y < end; ++y) {
            for (int x = 0; x < src.width; ++x) dst.at(x, y) = windowHistogramMedian(window, x, y);
        }
    });
}

/// The position next to `i` in direction `step`, mirrored about the first and the last one.
int neighbour(int i, int step, int count) {
    // A single position has nothing to mirror to and is its own neighbour. Otherwise, of 5
    // positions, the one after 4 is 3 and the one before 0 is 1.
    if (count == 1) return i;
    return i + step < 0 || i + step >= count ? i - step : i + step;
}

}  // namespace

Status medianFilter(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, int k) {
    // Checked before anything is written. Half of k may equal the shorter side: 7 passes for 3 x 3
    // pixels and fails for 2 x 2.
    if (k < 1 || k % 2 == 0 || k / 2 > std::min(src.width, src.height)) return Status::invalid;
    switch (k) {
        case 1:
            copyPlane(src, dst);
            break;
        case 3:
            median3x3(pool, src, dst);
            break;
        case 5:
            median5x5Net(pool, src, dst);
            break;
        default:
            slideRows(pool, src, dst, k / 2);
    }
    return Status::ok;
}

void median3x3(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, int channels) {
    // median3x3Row reads `channels` columns beyond its tile, and the margin holds 4. So 4 channels
    // still take the tiles, and 5 take the slower path.
    if (channels > Tile::kMargin) {
        return forBands(pool, src.height, bands(8), [&](int first, int end, int) {
            for (int y = first; y < end; ++y) median3x3Wide(src, dst, y, channels);
        });
    }
    forTiles(pool, src.width, src.height,
             [&](const Tile& tile, int y) { median3x3Row(src, dst, tile, y, channels); });
}

void median5x5Net(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    forTiles(pool, src.width, src.height, [&](const Tile& tile, int y) { median5x5Row(src, dst, tile, y); });
}

void u8NeighbourPassMT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    forBands(pool, src.height, evenBands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const uint8_t* const up = src.row(neighbour(y, -1, src.height));
            const uint8_t* const at = src.row(y);
            const uint8_t* const down = src.row(neighbour(y, 1, src.height));
            uint8_t* __restrict const out = dst.row(y);
            const auto median = [&](int x, int left, int right) {
                const uint8_t u = up[x], c = at[x], l = at[left], r = at[right];
                // Of the four values u, c, l and r, the lowest and the highest can't be needed as
                // the median of five, so the middle two are compared with the fifth. For u = 1, c
                // = 9, l = 4, r = 6 and 5 below, this is middle(5, 4, 6) = 5.
                return middle(down[x], higher(lower(u, c), lower(l, r)), lower(higher(u, c), higher(l, r)));
            };
            const int last = src.width - 1;
            for (int x = 1; x < last; ++x) out[x] = median(x, x - 1, x + 1);
            // Only the two end columns need mirroring, which keeps the loop above free of tests.
            // With a width of 1 both are column 0, which is written twice with the same value.
            for (const int x : {0, last}) {
                out[x] = median(x, neighbour(x, -1, src.width), neighbour(x, 1, src.width));
            }
        }
    });
}

void u8NeighbourPassMT2(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    forBands(pool, src.height, evenBands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const uint8_t* const at = src.row(y);
            const uint8_t* const down = src.row(neighbour(y, 1, src.height));
            uint8_t* __restrict const out = dst.row(y);
            // Stops before the last column, which has no right neighbour. In an image of one row
            // `down` equals `at`, so that middle(a, b, a) = a leaves every pixel as it is.
            for (int x = 0; x < src.width - 1; ++x) out[x] = middle(at[x], at[x + 1], down[x]);
            out[src.width - 1] = at[src.width - 1];
        }
    });
}

}  // namespace tov
