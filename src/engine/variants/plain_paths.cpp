/*
 * Sums matching costs along straight paths, going left, right, up or down. A path keeps the costs
 * of its last pixel for each disparity; walk moves it on pixel by pixel and either writes the new
 * costs to a volume or adds them. Bands of rows or columns run side by side, each with path memory
 * of its own. sgmBasicAggregateMT runs the four directions in turn over the same sums, and the
 * winner form then takes the disparities of both views from those sums.
 */
#include "engine/variants/plain_paths.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "engine/stereo/winners.h"

namespace tov {
namespace {

/// Where a path stands: the costs of its last pixel, between two that it can't come from, and their least.
struct Path {
    // Both point one element past a guard, so the indices -1 and count can be read. With count 4
    // the 12 elements hold `costs` at 1 to 4 and `next` at 7 to 10.
    uint16_t *costs, *next;
    int least;

    /// `memory` has size(count) elements.
    Path(uint16_t* memory, int count) : costs(memory + 1), next(memory + count + 3), least(0) {
        // Zeros and a least of 0 give the first pixel its plain matching cost, as long as no
        // penalty is negative.
        std::fill_n(memory, size(count), uint16_t{0});
        // Both halves need guards because they swap after each pixel; step writes only 0 to count
        // - 1 and leaves them standing.
        costs[-1] = costs[count] = next[-1] = next[count] = INT16_MAX;
    }
    static int64_t size(int count) { return 2 * (int64_t{count} + 2); }

    template <bool add, class T>
    void step(int count, int p1, int large, const uint8_t* cost, T* out) {
        // Taking off the old least keeps a path cost within the matching cost plus `large`,
        // however long the path is. Last costs of 5, 9, 3 with p1 2, large 4 and a cost of 10 in
        // the middle give 10 + min(9, 3 + 2, 3 + 4) - 3 = 12.
        const int anywhere = least + large;
        int lowest = INT16_MAX;
        for (int i = 0; i < count; ++i) {
            const int beside = std::min(costs[i - 1], costs[i + 1]) + p1;
            const int path = cost[i] + std::min({int{costs[i]}, beside, anywhere}) - least;
            next[i] = static_cast<uint16_t>(path);
            out[i] = static_cast<T>(add ? out[i] + path : path);
            lowest = std::min(lowest, path);
        }
        std::swap(costs, next);
        least = lowest;
    }
};

/// Bands of rows for paths along them, else of columns, which are walked side by side.
template <int dx, int dy, bool add, class T>
Status walk(QcvParallelPool* pool, const PathInput& in, const CostVolume<T>& out) {
    const Region& region = in.region;
    const int count = in.costs.dispCount;
    const int64_t size = Path::size(count);
    // Paths along rows use the slot of their band, paths along columns that of their x, so the
    // larger of the two numbers serves both.
    const Buf<uint16_t> memory = Buf<uint16_t>::alloc(size * std::max(region.width, 8));
    const Buf<Path> paths = Buf<Path>::alloc(region.width);
    if (!memory || !paths) return Status::noMemory;
    const auto advance = [&](Path& path, int x, int y, int fromX, int fromY) {
        const int step = std::abs(in.guide.at(x, y) - in.guide.at(fromX, fromY));
        path.template step<add>(count, in.scale.p1, largeStep(in.scale, step), in.costs.at(x, y),
                                out.at(x, y));
    };
    if constexpr (dx != 0) {
        forBands(pool, region.height, bands(8), [&](int first, int end, int band) {
            for (int y = first; y < end; ++y) {
                const Range span = region.span(y);
                Path path(memory.data() + band * size, count);
                for (int i = 0; i < span.length(); ++i) {
                    const int x = dx > 0 ? span.begin + i : span.end - 1 - i;
                    // The first pixel has none before it and is compared with itself, which also
                    // keeps the guide from being read outside the row.
                    advance(path, x, y, i == 0 ? x : x - dx, y);
                }
            }
        });
    } else {
        forBands(pool, region.width, bands(8), [&](int first, int end, int) {
            for (int x = first; x < end; ++x) paths[x] = Path(memory.data() + x * size, count);
            // Columns of a band advance together, row by row. Where a row's span leaves a column
            // out, its path stands still and later goes on from its last pixel inside.
            for (int i = 0; i < region.height; ++i) {
                const int y = dy > 0 ? i : region.height - 1 - i;
                const Range span = region.span(y);
                for (int x = std::max(span.begin, first); x < std::min(span.end, end); ++x)
                    advance(paths[x], x, y, x, i == 0 ? y : y - dy);
            }
        });
    }
    return Status::ok;
}

}  // namespace

template <int dx, int dy, class T>
Status sgmPath(QcvParallelPool* pool, const PathInput& in, const CostVolume<T>& path) {
    return walk<dx, dy, false>(pool, in, path);
}
// The template's body is visible only here, so other files can link to just these combinations; a
// new direction or element type needs a line of its own.
template Status sgmPath<1, 0>(QcvParallelPool*, const PathInput&, const CostVolume<uint8_t>&);
template Status sgmPath<-1, 0>(QcvParallelPool*, const PathInput&, const CostVolume<uint8_t>&);
template Status sgmPath<0, 1>(QcvParallelPool*, const PathInput&, const CostVolume<uint8_t>&);
template Status sgmPath<0, -1>(QcvParallelPool*, const PathInput&, const CostVolume<uint8_t>&);
template Status sgmPath<1, 0>(QcvParallelPool*, const PathInput&, const CostVolume<int16_t>&);
template Status sgmPath<-1, 0>(QcvParallelPool*, const PathInput&, const CostVolume<int16_t>&);
template Status sgmPath<0, 1>(QcvParallelPool*, const PathInput&, const CostVolume<int16_t>&);
template Status sgmPath<0, -1>(QcvParallelPool*, const PathInput&, const CostVolume<int16_t>&);

Status sgmBasicAggregateMT(QcvParallelPool* pool, const PathInput& in, const CostVolume<int16_t>& sums) {
    // The first walk has to be the one that overwrites: it spares clearing `sums`, and the other
    // three add to what it wrote.
    TOV_TRY((walk<1, 0, false>(pool, in, sums)));
    TOV_TRY((walk<-1, 0, true>(pool, in, sums)));
    TOV_TRY((walk<0, 1, true>(pool, in, sums)));
    return walk<0, -1, true>(pool, in, sums);
}

Status sgmBasicAggregateWinnerMT(QcvParallelPool* pool, const PathInput& in, const CostVolume<int16_t>& sums,
                                 const Winners& winners, int minDisp, int tolerance,
                                 const ColumnMap& columns) {
    TOV_TRY(sgmBasicAggregateMT(pool, in, sums));
    forEachRow(pool, in.region.height, [&](int y) {
        int16_t* const found = winners.disparity.row(y);
        sgmWinners(sums, in.region, minDisp, y, found, winners.uniquenessMap.row(y));
        // The copy has to be complete before invalidMarkMT gets it together with the winners.
        std::copy_n(found, in.region.width, winners.disparityCopy.row(y));
    });
    TOV_TRY(rightDisparityMT<int16_t>(pool, sums, winners.rightDisparity, in.region, minDisp, columns));
    invalidMarkMT(pool, winners.disparity, winners.rightDisparity, winners.disparityCopy, in.region, minDisp,
                  in.costs.dispCount, tolerance, columns);
    return Status::ok;
}

}  // namespace tov
