/*
 * Sorts points into the cells of a grid and writes back a limited number for each cell, over the
 * input array. Working copies that carry cell and input index are sorted, so that a cell's points
 * form one run, and each run is then cut to size.
 */
#include "engine/selfcalib/grid_points.h"

#include <algorithm>
#include <tuple>

#include "base/buf.h"
#include "base/numeric.h"
#include "engine/selfcalib/strongest_first.h"

namespace tov {
namespace {

constexpr int kMargin = 10;

struct Placed {
    int cell, order;
    FeaturePoint point;
};

/// The cell of a pixel. Cells have even sides; the last one takes the rest.
int cellAt(int position, int length, int cells) {
    // For 100 pixels and 3 cells, 33 is rounded down to 32, and position 99 would fall into cell
    // 3, so it is held at 2. The lower bound of 1 avoids a division by 0 in tiny frames.
    return std::min(position / std::max(length / cells & ~1, 1), cells - 1);
}

}  // namespace

void sortFeaturePointsByResponse(FeaturePoint* points, int count) {
    sortStrongestFirst(points, count, [](const FeaturePoint& p) { return p.response; });
}

Status selectGridHessianPoints(MatSize frame, int cells, int most, FeaturePoint* points, int& count) {
    if (count < 1) return Status::outOfRange;
    if (cells < 1) return Status::invalid;
    const Buf<Placed> placed = Buf<Placed>::alloc(count);
    if (!placed) return Status::noMemory;
    Placed* end = placed.data();
    for (int i = 0; i < count; ++i) {
        const int x = truncSat<int>(points[i].x + 0.5f), y = truncSat<int>(points[i].y + 0.5f);
        if (x < kMargin || x > frame.width - kMargin || y < kMargin || y > frame.height - kMargin) continue;
        *end++ = {cellAt(y, frame.height, cells) * cells + cellAt(x, frame.width, cells), i, points[i]};
    }
    // std::sort isn't stable; the input index as second key keeps the order within a cell.
    std::sort(placed.data(), end, [](const Placed& a, const Placed& b) {
        return std::tie(a.cell, a.order) < std::tie(b.cell, b.order);
    });

    count = 0;
    for (Placed* first = placed.data(); first != end;) {
        Placed* const next =
            std::find_if(first, end, [cell = first->cell](const Placed& p) { return p.cell != cell; });
        const int inCell = static_cast<int>(next - first);
        std::transform(first, next, points + count, [](const Placed& p) { return p.point; });
        if (inCell > most) sortFeaturePointsByResponse(points + count, inCell);
        // The surplus of a cell is overwritten by the next one: with `most` 2 and cells of 5 and 1
        // points, the last point lands at index 2.
        count += std::min(inCell, most);
        first = next;
    }
    return Status::ok;
}

}  // namespace tov
