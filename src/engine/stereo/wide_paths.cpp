/*
 * Adds up the costs of four paths per pixel in plain 16-bit arithmetic and can pick the winning
 * disparities from the sums. The horizontal paths run first, in bands of rows, and also clear the
 * sums; the vertical ones then add to them in bands of columns. Both passes use one block of
 * memory, so the second may start only when the first is done. The winners of both views come from
 * the same sums and are then checked against each other.
 */
#include "engine/stereo/wide_paths.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "engine/stereo/winners.h"

namespace tov {
namespace {

/// Where a path stands: the costs of its last pixel, between two that it can't come from, and their least.
struct Path {
    // Both point into one block of two rows, each with a guard at either end. With count 4 the
    // block has 12 elements: costs are at 1 to 4 between guards 0 and 5, next at 7 to 10 between
    // guards 6 and 11.
    uint16_t *costs, *next;
    int least;

    /// `memory` has size(count) elements.
    Path(uint16_t* memory, int count) : costs(memory + 1), next(memory + count + 3), least(0) {
        std::fill_n(memory, size(count), uint16_t{0});
        // Guards are too large to win the minimum, so step() needs no special case for the first
        // and last disparity. Both rows have them, as the rows are swapped after each pixel.
        costs[-1] = costs[count] = next[-1] = next[count] = INT16_MAX;
    }
    static int64_t size(int count) { return 2 * (int64_t{count} + 2); }

    void step(int count, int p1, int large, const uint8_t* cost, int16_t* sum) {
        const int anywhere = least + large;
        int lowest = INT16_MAX;
        for (int i = 0; i < count; ++i) {
            const int beside = std::min(costs[i - 1], costs[i + 1]) + p1;
            // Taking off `least` keeps a path from growing with its length: the result is at most
            // cost[i] + large. With least 10, costs[i] 30, neighbours 12 and 40, p1 5, large 15
            // and cost 7, the minimum is 17 and the path costs 7 + 17 - 10 = 14.
            const int path = cost[i] + std::min({int{costs[i]}, beside, anywhere}) - least;
            next[i] = static_cast<uint16_t>(path);
            sum[i] = static_cast<int16_t>(sum[i] + path);
            lowest = std::min(lowest, path);
        }
        std::swap(costs, next);
        least = lowest;
    }
};

}  // namespace

Status sgmBasicAggregateMT(QcvParallelPool* pool, const CostVolume<const uint8_t>& costs,
                           Plane<const uint8_t> guide, const Region& region, const CostScale& scale,
                           const CostVolume<int16_t>& sums) {
    const int count = costs.dispCount;
    const int64_t size = Path::size(count);
    // Sized for either pass: one path for each of the 8 bands of rows, or one for each column.
    const Buf<uint16_t> memory = Buf<uint16_t>::alloc(size * std::max(region.width, 8));
    const Buf<Path> paths = Buf<Path>::alloc(region.width);
    if (!memory || !paths) return Status::noMemory;
    const auto advance = [&](Path& path, int x, int y, int fromX, int fromY) {
        const int step = std::abs(guide.at(x, y) - guide.at(fromX, fromY));
        path.step(count, scale.p1, largeStep(scale, step), costs.at(x, y), sums.at(x, y));
    };
    forBands(pool, region.height, bands(8), [&](int first, int end, int band) {
        for (int y = first; y < end; ++y) {
            const Range span = region.span(y);
            if (span.empty()) continue;
            // Only here are the sums cleared, so this pass has to come before the vertical one.
            std::fill_n(sums.at(span.begin, y), int64_t{span.length()} * count, int16_t{0});
            Path right(memory.data() + band * size, count);
            // The first pixel is compared with itself: a guide step of 0 and a path of zeros make
            // its path cost just its own cost.
            for (int x = span.begin; x < span.end; ++x) advance(right, x, y, std::max(x - 1, span.begin), y);
            Path left(memory.data() + band * size, count);
            for (int x = span.end - 1; x >= span.begin; --x)
                advance(left, x, y, std::min(x + 1, span.end - 1), y);
        }
    });
    // A column belongs to a single band, so bands don't add to the same sums or share a path.
    forBands(pool, region.width, bands(8), [&](int first, int end, int) {
        const auto walk = [&](int begin, int behind, int direction) {
            for (int x = first; x < end; ++x) paths[x] = Path(memory.data() + x * size, count);
            for (int y = begin; y != behind; y += direction) {
                const Range span = region.span(y);
                for (int x = std::max(span.begin, first); x < std::min(span.end, end); ++x) {
                    // In rows whose span leaves a column out, its path stands still and goes on
                    // later with the costs it had.
                    advance(paths[x], x, y, x, y == begin ? y : y - direction);
                }
            }
        };
        walk(0, region.height, 1);
        walk(region.height - 1, -1, -1);
    });
    return Status::ok;
}

Status sgmBasicAggregateWinnerMT(QcvParallelPool* pool, PlatMemHandle mem,
                                 const CostVolume<const uint8_t>& costs, Plane<const uint8_t> guide,
                                 const Region& region, const CostScale& scale,
                                 const CostVolume<int16_t>& sums, const Winners& winners, int minDisp,
                                 int tolerance, const ColumnMap& columns) {
    TOV_TRY(sgmBasicAggregateMT(pool, costs, guide, region, scale, sums));
    forEachRow(pool, region.height, [&](int y) {
        int16_t* const found = winners.disparity.row(y);
        sgmWinners(sums, region, minDisp, y, found, winners.uniquenessMap.row(y));
        // Copied before the check below, which gets both the winners and this copy.
        std::copy_n(found, region.width, winners.disparityCopy.row(y));
    });
    TOV_TRY(rightDisparityMT<int16_t>(pool, mem, sums, winners.rightDisparity, region, minDisp, columns));
    invalidMarkMT(pool, winners.disparity, winners.rightDisparity, winners.disparityCopy, region, minDisp,
                  costs.dispCount, tolerance, columns);
    return Status::ok;
}

}  // namespace tov
