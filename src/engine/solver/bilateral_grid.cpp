#include "engine/solver/bilateral_grid.h"

#include <algorithm>
#include <atomic>

#include "base/numeric.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

using Links = BilateralGrid::Links;

/// The levels of a vertex, packed so that each channel's neighbours are a constant away.
struct Levels {
    int luma, chroma;  // how many of each

    int count() const { return luma * chroma * chroma; }
    int key(int y, int v, int u) const { return (y * chroma + v) * chroma + u; }
};

/// The pixels of one cell.
struct Cell {
    int left, top, right, bottom;
};

/// What building needs besides the result.
struct Builder {
    Plane<const uint8_t> luma;
    Plane<const ChromaPair> chroma;
    GridSigmas sigmas;
    Levels levels;
    int cellSize, cellColumns, cellRows;
    Buf<int32_t> cellFirst;  // first vertex of each cell, row by row, and behind the last one
    Buf<int32_t> keyOf;      // each vertex's levels

    Cell cell(int cx, int cy) const {
        return {cx * cellSize, cy * cellSize, std::min((cx + 1) * cellSize, luma.width),
                std::min((cy + 1) * cellSize, luma.height)};
    }

    /// Where the pixels of a row of cells begin.
    int64_t firstPixel(int cy) const { return int64_t{cy} * cellSize * luma.width; }

    /// chromaShift 1: one pair for 2 x 2 pixels.
    template <int chromaShift>
    int key(int x, int y) const {
        const ChromaPair c = chroma.at(std::min(x >> chromaShift, chroma.width - 1),
                                       std::min(y >> chromaShift, chroma.height - 1));
        return levels.key(luma.at(x, y) / sigmas.luma, c.v / sigmas.chroma, c.u / sigmas.chroma);
    }
};

/// The vertex of a key in its cell; a new one has the number `count`.
int findOrAddCellVertex(Buf<int32_t>& table, int key, int32_t* keys, int& count) {
    int32_t& id = table[key];
    if (id < 0) {
        id = count;
        keys[count++] = key;
    }
    return id;
}

/// Numbers the vertices of a cell from 0 in the order in which they are met. `table` holds -1 for every key,
/// before and after; `keys` receives the keys and has room for one per pixel. Returns how many there are.
template <int chromaShift>
int scanGridCell(const Builder& b, const Cell& cell, Buf<int32_t>& table, int32_t* keys,
                 BilateralGrid& grid) {
    int count = 0;
    for (int y = cell.top; y < cell.bottom; ++y) {
        int32_t* const vertex = grid.vertexOfPixel.data() + int64_t{y} * grid.width;
        for (int x = cell.left; x < cell.right; ++x)
            vertex[x] = findOrAddCellVertex(table, b.key<chromaShift>(x, y), keys, count);
    }
    for (int i = 0; i < count; ++i) table[keys[i]] = -1;
    return count;
}
constexpr auto& scanGridCellFullChroma = scanGridCell<0>;
constexpr auto& scanGridCellYuv420 = scanGridCell<1>;

/// Counts the vertices of every cell of the rows [first, end), in `cellFirst`, and leaves each row's keys
/// where its pixels begin.
void buildGridRows(Builder& b, int first, int end, Buf<int32_t>& table, const Buf<int32_t>& keys,
                   BilateralGrid& grid) {
    const bool sameSize = b.chroma.width == b.luma.width && b.chroma.height == b.luma.height;
    const auto scan = sameSize ? scanGridCellFullChroma : scanGridCellYuv420;
    for (int cy = first; cy < end; ++cy) {
        int32_t* next = keys.data() + b.firstPixel(cy);
        for (int cx = 0; cx < b.cellColumns; ++cx) {
            const int count = scan(b, b.cell(cx, cy), table, next, grid);
            b.cellFirst[cy * b.cellColumns + cx] = count;
            next += count;
        }
    }
}

/// Links the vertices of one cell. `table` holds -1 for every key, before and after.
void linkCell(const Builder& b, int cx, int cy, Buf<int32_t>& table, BilateralGrid& grid) {
    const auto cellAt = [&](int x, int y) { return y * b.cellColumns + x; };
    const int at = cellAt(cx, cy);
    const int first = b.cellFirst[at], end = b.cellFirst[at + 1];
    const int none = grid.vertexCount;
    const int chroma = b.levels.chroma;

    for (int v = first; v < end; ++v) table[b.keyOf[v]] = v;
    for (int v = first; v < end; ++v) {
        const int key = b.keyOf[v];
        const int u = key % chroma, w = key / chroma % chroma, y = key / chroma / chroma;
        const auto link = [&](bool inside, int neighbour) {
            const int id = inside ? table[neighbour] : -1;
            return id < 0 ? none : id;
        };
        const int lumaStep = chroma * chroma;
        int32_t* const to = grid.links[v].to;
        to[0] = link(y > 0, key - lumaStep);
        to[1] = link(y + 1 < b.levels.luma, key + lumaStep);
        to[2] = link(w > 0, key - chroma);
        to[3] = link(w + 1 < chroma, key + chroma);
        to[4] = link(u > 0, key - 1);
        to[5] = link(u + 1 < chroma, key + 1);
        std::fill(to + 6, to + 10, none);
    }
    const int around[4][2] = {{cx - 1, cy}, {cx + 1, cy}, {cx, cy - 1}, {cx, cy + 1}};
    for (int side = 0; side < 4; ++side) {
        const auto [x, y] = around[side];
        if (x < 0 || y < 0 || x >= b.cellColumns || y >= b.cellRows) continue;
        const int other = cellAt(x, y);
        for (int w = b.cellFirst[other]; w < b.cellFirst[other + 1]; ++w)
            if (const int v = table[b.keyOf[w]]; v >= 0) grid.links[v].to[6 + side] = w;
    }
    for (int v = first; v < end; ++v) table[b.keyOf[v]] = -1;
}

Buf<int32_t> emptyTable(const Levels& levels) {
    Buf<int32_t> table = Buf<int32_t>::alloc(levels.count());
    if (table) std::fill(table.begin(), table.end(), -1);
    return table;
}

/// Runs `body(first row of cells, end, table)` on the pool, each with a table of its own.
template <class Body>
Status forCellRows(QcvParallelPool* pool, const Builder& b, Body body) {
    std::atomic<bool> memory{true};
    forBands(pool, b.cellRows, bands(4), [&](int first, int end, int) {
        Buf<int32_t> table = emptyTable(b.levels);
        if (table) {
            body(first, end, table);
        } else {
            memory = false;
        }
    });
    return memory ? Status::ok : Status::noMemory;
}

}  // namespace

bool fitsLuma(Plane<const uint8_t> luma, Plane<const ChromaPair> chroma) {
    if (!luma || !chroma || luma.width < 1 || luma.height < 1 || chroma.width < 1 || chroma.height < 1)
        return false;
    const auto half = [](int full, int part) { return part == full / 2 || part == (full + 1) / 2; };
    return (chroma.width == luma.width && chroma.height == luma.height) ||
           (half(luma.width, chroma.width) && half(luma.height, chroma.height));
}

Status buildBilateralGrid(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<const ChromaPair> chroma,
                          const GridSigmas& sigmas, BilateralGrid& grid) {
    if (!fitsLuma(luma, chroma)) return Status::invalid;
    Builder b{luma, chroma, sigmas, {255 / sigmas.luma + 1, 255 / sigmas.chroma + 1}, sigmas.spatial & ~1, 0,
              0,    {},     {}};
    b.cellColumns = (luma.width + b.cellSize - 1) / b.cellSize;
    b.cellRows = (luma.height + b.cellSize - 1) / b.cellSize;
    const int cells = b.cellColumns * b.cellRows;
    const int64_t pixels = int64_t{luma.width} * luma.height;

    grid.width = luma.width;
    grid.height = luma.height;
    grid.cellSize = b.cellSize;
    grid.vertexOfPixel = Buf<int32_t>::alloc(pixels);
    b.cellFirst = Buf<int32_t>::alloc(cells + 1);
    const Buf<int32_t> keys = Buf<int32_t>::alloc(pixels);
    if (!grid.vertexOfPixel || !b.cellFirst || !keys) return Status::noMemory;
    TOV_TRY(forCellRows(pool, b, [&](int first, int end, Buf<int32_t>& table) {
        buildGridRows(b, first, end, table, keys, grid);
    }));

    int32_t total = 0;
    for (int i = 0; i < cells; ++i) total += std::exchange(b.cellFirst[i], total);
    b.cellFirst[cells] = total;
    grid.vertexCount = total;
    b.keyOf = Buf<int32_t>::alloc(total);
    grid.links = Buf<Links>::alloc(total);
    if (!b.keyOf || !grid.links) return Status::noMemory;
    for (int cy = 0; cy < b.cellRows; ++cy) {
        const int first = b.cellFirst[cy * b.cellColumns], end = b.cellFirst[(cy + 1) * b.cellColumns];
        std::copy_n(keys.data() + b.firstPixel(cy), end - first, b.keyOf.data() + first);
    }

    return forCellRows(pool, b, [&](int first, int end, Buf<int32_t>& table) {
        for (int cy = first; cy < end; ++cy)
            for (int cx = 0; cx < b.cellColumns; ++cx) {
                linkCell(b, cx, cy, table, grid);
                const Cell cell = b.cell(cx, cy);
                const int32_t base = b.cellFirst[cy * b.cellColumns + cx];
                for (int y = cell.top; y < cell.bottom; ++y) {
                    int32_t* const vertex = grid.vertexOfPixel.data() + int64_t{y} * grid.width;
                    for (int x = cell.left; x < cell.right; ++x) vertex[x] += base;
                }
            }
    });
}

}  // namespace tov
