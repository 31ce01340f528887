#include <algorithm>

#include "engine/solver/bilateral_solver.h"
#include "imgproc/parallel/bands.h"
#include "mat/percentiles.h"
#include "mat/regions.h"

namespace tov {
namespace {

/// How far a border looks inward for a value.
int borderReach(int side) { return side > 799 ? 15 : side / 50; }

/// Gives the zeros that begin at `p` the first value met within `reach` steps.
void fillInward(uint8_t* p, ptrdiff_t step, int reach) {
    if (*p) return;
    for (int k = 1; k <= reach; ++k)
        if (const uint8_t value = p[k * step]) {
            for (int i = 0; i < k; ++i) p[i * step] = value;
            return;
        }
}

void fillBorders(Plane<uint8_t> map) {
    const int right = map.width - 1, bottom = map.height - 1;
    const int down = borderReach(map.height), across = borderReach(map.width);
    for (int x = 0; x <= right; ++x) fillInward(&map.at(x, 0), map.pitch, down);
    for (int x = 0; x <= right; ++x) fillInward(&map.at(x, bottom), -map.pitch, down);
    for (int y = 0; y <= bottom; ++y) fillInward(&map.at(0, y), 1, across);
    for (int y = 0; y <= bottom; ++y) fillInward(&map.at(right, y), -1, across);
}

/// The level that a twentieth of the values lies at or above.
int highLevel(const int (&histogram)[256], int count) {
    const int rank = static_cast<int>(static_cast<float>(count) * 0.05f + 0.5f);
    int above = 0;
    for (int level = 255; level > 0; --level)
        if ((above += histogram[level]) > rank) return level;
    return 0;
}

/// Fills every region of zeros with a high level of the values it touches, or with `lonely` if there are
/// none.
Status fillMapHolesBand(Plane<uint8_t> map, int lonely) {
    constexpr uint8_t kHole = 0, kMeasured = 1, kFilled = 2, kValue = 255;
    Buf<uint8_t> labels = Buf<uint8_t>::alloc(int64_t{map.width} * map.height);
    if (!labels) return Status::noMemory;
    const Plane<uint8_t> label = labels.plane(map.width, map.height);
    bool holes = false;
    for (int y = 0; y < map.height; ++y)
        for (int x = 0; x < map.width; ++x) {
            label.at(x, y) = map.at(x, y) ? kValue : kHole;
            holes |= map.at(x, y) == 0;
        }
    if (!holes) return Status::ok;

    return forRegions(label, kHole, [&](FloodFill& fill, __tag_point seed) {
        int histogram[256] = {}, count = 0;
        const auto touch = [&](int x, int y) {
            const uint8_t value = map.at(x, y);
            ++histogram[value];
            count += value != 0;
        };
        fill(seed, kMeasured, 4, [&](int x, int y) {
            if (y + 1 < map.height) touch(x, y + 1);
            if (y > 0) touch(x, y - 1);
            if (x > 0) touch(x - 1, y);
            if (x + 1 < map.width) touch(x + 1, y);
        });
        const auto value = static_cast<uint8_t>(count ? highLevel(histogram, count) : lonely);
        fill(seed, kFilled, 4, [&](int x, int y) { map.at(x, y) = value; });
    });
}

}  // namespace

Status bilateralRefineImage(QcvParallelPool* pool, const BilateralSolver* solver,
                            Plane<const uint32_t> weights, Plane<uint8_t> map, Plane<uint8_t> unsettled) {
    if (!solver || map.width != solver->grid.width || map.height != solver->grid.height)
        return Status::invalid;
    const int high = mapPercentileRange(map, 50).high;
    fillBorders(map);

    // A hole that crosses a band's edge is filled as two.
    Status filled[4] = {};
    forBands(pool, map.height, {4, 4}, [&](int first, int end, int band) {
        filled[band] = fillMapHolesBand(map.rows(first, end), high);
    });
    for (const Status s : filled) TOV_TRY(s);
    return bilateralSolve(pool, *solver, weights, map, unsettled);
}

}  // namespace tov
