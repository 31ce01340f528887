/*
 * Fills the zeros of a map and then smooths it with the bilateral solver. The three public
 * functions differ only in the value they give a hole: from the nearest pixels in four directions,
 * from means on the solver's grid, or from the first with the second to fall back on. Each checks
 * the sizes, prepares its fallback from the untouched map and hands a fill function to
 * fillAndSolve, which does the rest.
 */
#include "engine/variants/refine_fills.h"

#include <algorithm>

#include "base/numeric.h"
#include "engine/variants/grid_values.h"
#include "imgproc/parallel/bands.h"
#include "mat/percentiles.h"

namespace tov {
namespace {

// The least weight that lets a pixel count in the search of bilateralRefineImageGridFill;
// meansOnGrid also uses smaller ones.
constexpr uint32_t kSure = 16384;

int middleLevel(Plane<const uint8_t> map) {
    const Percentiles range = mapPercentileRange(map, 50);
    return (range.low + range.high) / 2;
}

/// The mean of the nearest pixels in four directions that are `known`; 0 if there is none.
template <class Known>
int meanOfNearest(Plane<const uint8_t> map, int x, int y, Known known) {
    // Each direction ends at its first known pixel, at the map's edge or after this many steps.
    // Finds of 10 above and 20 to the right alone give 15. Callers count only nonzero values as
    // known, so a mean of 0 can't be mistaken for a found one.
    constexpr int kReach = 48;
    int sum = 0, count = 0;
    const auto look = [&](int dx, int dy, int steps) {
        for (int k = 1; k <= std::min(steps, kReach); ++k)
            if (known(x + k * dx, y + k * dy)) {
                sum += map.at(x + k * dx, y + k * dy);
                ++count;
                return;
            }
    };
    look(0, -1, y);
    look(0, 1, map.height - 1 - y);
    look(-1, 0, x);
    look(1, 0, map.width - 1 - x);
    return div0(sum, count);
}

/// For each vertex the weighted mean of the values around it, or `lonely`. Empty without memory.
Buf<uint8_t> meansOnGrid(const BilateralGrid& grid, Plane<const uint32_t> weights, Plane<const uint8_t> map,
                         int lonely) {
    const int n = grid.vertexCount;
    // Four arrays of n in one block; zeros are needed because the loop below adds to them.
    const Buf<float> memory = Buf<float>::zeroed(int64_t{4} * n);
    Buf<uint8_t> means = Buf<uint8_t>::alloc(n);
    if (!memory || !means) return {};
    float *const weight = memory.data(), *const sum = weight + n, *const blurredWeight = sum + n,
                 *const blurredSum = blurredWeight + n;
    for (int y = 0; y < grid.height; ++y) {
        const int32_t* const vertex = grid.vertexOfPixel.data() + int64_t{y} * grid.width;
        for (int x = 0; x < grid.width; ++x) {
            // Holes must add neither value nor weight, or they would pull the means towards 0.
            if (map.at(x, y) == 0) continue;
            const auto w = static_cast<float>(weights.at(x, y));
            weight[vertex[x]] += w;
            sum[vertex[x]] += w * map.at(x, y);
        }
    }
    // Weights and weighted sums are blurred alike and divided only afterwards, so a vertex counts
    // in its neighbours' means by its weight. Values 10 of weight 3 and 20 of weight 1 on a vertex
    // without links give 50 / 4, cut to 12.
    hashedGridBlur(grid, weight, blurredWeight);
    hashedGridBlur(grid, sum, blurredSum);
    for (int v = 0; v < n; ++v)
        means[v] = clampU8(blurredWeight[v] > 0 ? truncSat<int>(blurredSum[v] / blurredWeight[v]) : lonely);
    return means;
}

/// Replaces the map's holes by fill(x, y), which sees the map as it was, and smooths it.
template <class Fill>
Status fillAndSolve(QcvParallelPool* pool, const BilateralSolver& solver, Plane<const uint32_t> weights,
                    Plane<uint8_t> map, Fill fill) {
    // The fill goes to a plane of its own because rows run in parallel and look at pixels of other
    // rows; written in place, filled holes would pass for known values.
    const Buf<uint8_t> memory = Buf<uint8_t>::alloc(int64_t{map.width} * map.height);
    if (!memory) return Status::noMemory;
    const Plane<uint8_t> filled = memory.plane(map.width, map.height);
    forEachRow(pool, map.height, [&](int y) {
        for (int x = 0; x < map.width; ++x)
            filled.at(x, y) = map.at(x, y) ? map.at(x, y) : static_cast<uint8_t>(fill(x, y));
    });
    TOV_TRY(bilateralSolve(pool, solver, weights, filled));
    // Copied back only after the solver succeeds, so a failure leaves the map as it was.
    forEachRow(pool, map.height, [&](int y) { std::copy_n(filled.row(y), map.width, map.row(y)); });
    return Status::ok;
}

bool fits(const BilateralSolver* solver, Plane<const uint32_t> weights, Plane<const uint8_t> map) {
    // The solver is tested first, as the sizes are read from it.
    return solver && map.width == solver->grid.width && map.height == solver->grid.height &&
           weights.width == map.width && weights.height == map.height;
}

}  // namespace

Status bilateralRefineImageSearchFill(QcvParallelPool* pool, const BilateralSolver* solver,
                                      Plane<const uint32_t> weights, Plane<uint8_t> map) {
    if (!fits(solver, weights, map)) return Status::invalid;
    // Taken once before any hole is filled and shared by all rows.
    const int middle = middleLevel(map);
    return fillAndSolve(pool, *solver, weights, map, [&](int x, int y) {
        const int mean = meanOfNearest(map, x, y, [&](int nx, int ny) { return map.at(nx, ny) != 0; });
        return mean ? mean : middle;
    });
}

Status bilateralRefineImageGridFill(QcvParallelPool* pool, const BilateralSolver* solver,
                                    Plane<const uint32_t> weights, Plane<uint8_t> map) {
    if (!fits(solver, weights, map)) return Status::invalid;
    const BilateralGrid& grid = solver->grid;
    const Buf<uint8_t> means = meansOnGrid(grid, weights, map, middleLevel(map));
    if (!means) return Status::noMemory;
    // A hole may carry a large weight, so the value is tested as well.
    const auto sure = [&](int x, int y) { return map.at(x, y) != 0 && weights.at(x, y) >= kSure; };
    return fillAndSolve(pool, *solver, weights, map, [&](int x, int y) {
        const int mean = meanOfNearest(map, x, y, sure);
        return mean ? mean : means[grid.vertexOfPixel[int64_t{y} * grid.width + x]];
    });
}

Status bilateralRefineImageGridFill2(QcvParallelPool* pool, const BilateralSolver* solver,
                                     Plane<const uint32_t> weights, Plane<uint8_t> map) {
    if (!fits(solver, weights, map)) return Status::invalid;
    const BilateralGrid& grid = solver->grid;
    const Buf<uint8_t> means = meansOnGrid(grid, weights, map, middleLevel(map));
    if (!means) return Status::noMemory;
    // No search here: holes on the same vertex all get the same value before smoothing.
    return fillAndSolve(pool, *solver, weights, map,
                        [&](int x, int y) { return means[grid.vertexOfPixel[int64_t{y} * grid.width + x]]; });
}

}  // namespace tov
