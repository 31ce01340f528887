/*
 * Builds a bilateral grid by sorting. Each pixel's cell, luma and chroma levels become one hash;
 * the distinct hashes in ascending order are the vertices. That order then serves twice: to link
 * neighbours with a single walk per dimension, and to find each pixel's vertex by binary search.
 * The vertex list must therefore be complete before links and pixels are handled.
 */
#include "engine/variants/hashed_grid.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/numeric.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

constexpr int kDimensions = 5;

/// The hashes of one row of pixels.
void computeGridCoordinates(Plane<const uint8_t> luma, Plane<const ChromaPair> chroma,
                            const GridSigmas& sigmas, int y, uint64_t* hashes) {
    const auto& stride = HashedBilateralGrid::strides;
    // The cell size is made even by dropping the lowest bit, as in buildHashedGrid, whose size
    // check relies on the same value.
    const int cell = sigmas.spatial & ~1, shift = chroma.width == luma.width ? 0 : 1;
    // An odd last row takes the chroma above it: with 5 luma and 2 chroma rows, y = 4 gives 2,
    // limited to 1.
    const ChromaPair* const pairs = chroma.row(std::min(y >> shift, chroma.height - 1));
    const uint8_t* const levels = luma.row(y);
    for (int x = 0; x < luma.width; ++x) {
        const ChromaPair c = pairs[std::min(x >> shift, chroma.width - 1)];
        const int at[kDimensions] = {x / cell, y / cell, levels[x] / sigmas.luma, c.v / sigmas.chroma,
                                     c.u / sigmas.chroma};
        uint64_t hash = 0;
        // The coordinates are digits in base 255, lowest first. Cell (3, 2) with luma level 10 and
        // both chroma levels 0 gives 3 + 2 * 255 + 10 * 65025 = 650763.
        for (int d = 0; d < kDimensions; ++d) hash += static_cast<uint64_t>(at[d]) * stride[d];
        hashes[x] = hash;
    }
}

/// Links each vertex to the one that is a step away in dimension `d`: both lists ascend, so one walk over
/// them finds all pairs. At the ends of a dimension a step would lead to the next row of the one above it.
void linkDimension(HashedBilateralGrid& grid, int d) {
    constexpr int kSlot[kDimensions] = {6, 8, 0, 2, 4};  // see BilateralGrid::Links
    const uint64_t stride = HashedBilateralGrid::strides[d];
    for (int v = 0, w = 0; v < grid.vertexCount; ++v) {
        // A digit of 254 has no successor: hash 254 is cell (254, 0), and adding 1 would give 255,
        // which is cell (0, 1).
        if (grid.hashes[v] / stride % 255 == 254) continue;
        const uint64_t next = grid.hashes[v] + stride;
        while (w < grid.vertexCount && grid.hashes[w] < next) ++w;
        // `next` grows with v, so w never has to go back, and once the list is used up no later
        // vertex finds a partner either.
        if (w == grid.vertexCount) break;
        if (grid.hashes[w] != next) continue;
        // Each dimension owns two slots, the even one for the step down and the odd one for the
        // step up.
        grid.links[v].to[kSlot[d] + 1] = w;
        grid.links[w].to[kSlot[d]] = v;
    }
}

// Marks all links as missing with vertexCount, then links the dimensions in parallel. They need no
// lock, since each writes only its own two slots of a vertex.
void buildHashedBlurMatrix(QcvParallelPool* pool, HashedBilateralGrid& grid) {
    for (auto& links : grid.links) std::fill(links.to, std::end(links.to), grid.vertexCount);
    forBands(pool, kDimensions, {kDimensions}, [&](int d, int, int) { linkDimension(grid, d); });
}

/// Joins two ascending lists without doubles into one. Returns its length.
int64_t mergeHashedHalves(const uint64_t* first, const uint64_t* firstEnd, const uint64_t* second,
                          const uint64_t* secondEnd, uint64_t* merged) {
    // A hash may occur in both halves, as the list was split by position and not by value; the
    // union keeps it once.
    return std::set_union(first, firstEnd, second, secondEnd, merged) - merged;
}

/// Fills `vertices` with the hashes that occur, ascending. Reorders `hashes`.
Status uniqueHashedVertices(QcvParallelPool* pool, const Buf<uint64_t>& hashes, Buf<uint64_t>& vertices,
                            int32_t& count) {
    uint64_t* const first = hashes.begin();
    uint64_t* const end = std::unique(first, hashes.end());  // neighbours mostly share a vertex
    uint64_t* const middle = first + (end - first) / 2;
    uint64_t* ends[2] = {middle, end};
    forBands(pool, 2, bands(2), [&](int half, int, int) {
        // The halves don't overlap and each band changes only its own end, so both can be sorted
        // at once.
        uint64_t* const begin = half == 0 ? first : middle;
        std::sort(begin, ends[half]);
        ends[half] = std::unique(begin, ends[half]);
    });
    // Room for both halves without regard to shared hashes, so `count` may be less than the
    // buffer's size.
    vertices = Buf<uint64_t>::alloc((ends[0] - first) + (ends[1] - middle));
    if (!vertices) return Status::noMemory;
    count = static_cast<int32_t>(mergeHashedHalves(first, ends[0], middle, ends[1], vertices.begin()));
    return Status::ok;
}

/// Finds the vertex of each pixel from the hashes of all.
void assignHashedVertices(QcvParallelPool* pool, const Buf<uint64_t>& ofPixel, HashedBilateralGrid& grid) {
    // Ends at vertexCount and not at the buffer's end, because what lies behind it isn't filled.
    const uint64_t *const vertices = grid.hashes.begin(), *const end = vertices + grid.vertexCount;
    forEachRow(pool, grid.height, [&](int y) {
        const int64_t begin = int64_t{y} * grid.width;
        // The vertex of the pixel on the left is reused only within a row, as another thread may
        // still be working on the row above. The search finds an exact match, since the list holds
        // every pixel's hash.
        for (int64_t i = begin; i < begin + grid.width; ++i)
            grid.vertexOfPixel[i] =
                i > begin && ofPixel[i] == ofPixel[i - 1]
                    ? grid.vertexOfPixel[i - 1]
                    : static_cast<int32_t>(std::lower_bound(vertices, end, ofPixel[i]) - vertices);
    });
}

}  // namespace

Status buildHashedGrid(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<const ChromaPair> chroma,
                       const GridSigmas& sigmas, HashedBilateralGrid& grid) {
    constexpr int kMostCells = 255;
    // Sigmas of 2 or more keep the levels at 127 or below, and thus below the base of 255, and the
    // cell size above 0.
    if (!fitsLuma(luma, chroma) || sigmas.spatial < 2 || sigmas.luma < 2 || sigmas.chroma < 2)
        return Status::invalid;
    grid.cellSize = sigmas.spatial & ~1;
    // Keeps cell numbers at 254 or below: a spatial sigma of 9 gives cells of 8 and allows 2040
    // pixels.
    if (std::max(luma.width, luma.height) > kMostCells * grid.cellSize) return Status::invalid;
    grid.width = luma.width;
    grid.height = luma.height;

    const int64_t pixels = int64_t{luma.width} * luma.height;
    const Buf<uint64_t> ofPixel = Buf<uint64_t>::alloc(pixels);
    // A second copy, because finding the vertices reorders it while ofPixel must stay in pixel
    // order.
    const Buf<uint64_t> sorted = Buf<uint64_t>::alloc(pixels);
    grid.vertexOfPixel = Buf<int32_t>::alloc(pixels);
    if (!ofPixel || !sorted || !grid.vertexOfPixel) return Status::noMemory;
    forEachRow(pool, luma.height, [&](int y) {
        uint64_t* const row = ofPixel.data() + int64_t{y} * luma.width;
        computeGridCoordinates(luma, chroma, sigmas, y, row);
        std::copy_n(row, luma.width, sorted.data() + int64_t{y} * luma.width);
    });

    TOV_TRY(uniqueHashedVertices(pool, sorted, grid.hashes, grid.vertexCount));
    grid.links = Buf<BilateralGrid::Links>::alloc(grid.vertexCount);
    if (!grid.links) return Status::noMemory;
    buildHashedBlurMatrix(pool, grid);
    assignHashedVertices(pool, ofPixel, grid);
    return Status::ok;
}

}  // namespace tov
