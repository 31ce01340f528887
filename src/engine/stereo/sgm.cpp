/*
 * Sums matching costs along four paths per pixel: down, up, rightward and leftward. Vertical paths
 * run in strips of columns, whose state between two parts of the frame is kept in fronts;
 * horizontal ones need just one row and scratch memory. Call enterParts first, then vertical for
 * the parts from 0 on, and addHorizontal for a row only after vertical has started its sums. All
 * path costs stay in 8 bits, because the smallest cost of the previous pixel is subtracted at
 * every step.
 */
#include "engine/stereo/sgm.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <numeric>
#include <utility>

#include "base/buf.h"
#include "base/numeric.h"
#include "base/order.h"
#include "engine/stereo/lanes.h"

namespace tov {
namespace {

constexpr int kMost = 255;

/// Adds path costs to sums, or starts the sums with them.
template <bool Add, class V, class Sum>
void writeSum(V costs, Sum* sum) {
    using Wide = Vec<Sum, sizeof(V)>;
    // One lane per cost, widened if Sum is wider. With 8-bit sums the caller must make sure that
    // four path costs fit.
    Wide wide = __builtin_convertvector(costs, Wide);
    if constexpr (Add) wide += load<Wide>(sum);
    store(sum, wide);
}

/// Gathers the smallest of a pixel's costs.
class Lowest {
  public:
    template <class V>
    [[gnu::always_inline]] void add(V costs) {
        if constexpr (sizeof costs == 32) {
            const auto [low, high] = halves(costs);
            lanes_ = vmin(lanes_, vmin(low, high));
        } else if constexpr (sizeof costs == 16) {
            lanes_ = vmin(lanes_, costs);
        } else {
            // Tails shorter than 16 costs don't fill the lanes and are gathered one by one.
            for (size_t i = 0; i < sizeof costs; ++i) rest_ = lower(rest_, costs[i]);
        }
    }
    uint8_t get() const { return lower(lowestLane(lanes_), rest_); }

  private:
    u8x16 lanes_ = splat<u8x16>(kMost);
    uint8_t rest_ = kMost;
};

}  // namespace

SgmPaths::SgmPaths(const CostVolume<const uint8_t>& costs, Plane<const uint8_t> guide, const Region& region,
                   const CostScale& scale)
    : costs_(costs),
      guide_(guide),
      region_(region),
      p1_(scale.p1),
      cellSize_(roundUp(costs.dispCount, 32) + 2 * kGuard) {
    // Guide steps are differences of 8-bit pixels, so 256 entries cover them all.
    for (int step = 0; step < 256; ++step) sgmP2Table_[step] = static_cast<uint8_t>(largeStep(scale, step));
}

/// No costs yet, and none on either side of them that a path could come from.
void SgmPaths::resetCell(uint8_t* cell) const {
    std::memset(cell, 0, costs_.dispCount);
    // The guards stand beside the first and last disparity. At 255 they can't win over a real
    // neighbour, so `step` needs no special case at the ends.
    cell[-1] = cell[costs_.dispCount] = kMost;
}

/// One pixel of a path. Returns the smallest of its costs. `from` and `to` are different cells.
template <SgmPaths::Use use, class Sum>
[[gnu::always_inline]] inline uint8_t SgmPaths::step(const uint8_t* from, uint8_t* to, int least,
                                                     int guideStep, const uint8_t* cost, Sum* sum) const {
    // The cost of coming from any disparity, capped so that it fits 8 bits.
    const auto anywhere = static_cast<uint8_t>(std::min(sgmP2Table_[guideStep] + least, kMost));
    const auto before = static_cast<uint8_t>(least), p1 = static_cast<uint8_t>(p1_);
    Lowest lowest;
    forLanes(costs_.dispCount, [&](auto v, int i) {
        using V = decltype(v);
        const V beside = vmin(load<V>(from + i - 1), load<V>(from + i + 1));
        // Capped before p1 is added, so the sum can't wrap: with p1 = 10, 250 becomes 245 + 10 =
        // 255.
        const V oneAway = vmin(beside, splat<V>(kMost - p1)) + p1;
        const V best = vmin(vmin(load<V>(from + i), oneAway), splat<V>(anywhere));
        // `before` is the smallest cost in `from`, so this can't go below 0. With 30 here, 22
        // beside, p1 = 5, a least of 20 and 50 from anywhere, best is 27; a cost of 12 makes the
        // path 27 - 20 + 12 = 19.
        const V path = best - before + load<V>(cost + i);
        store(to + i, path);
        if constexpr (use != Use::nothing) writeSum<use == Use::add>(path, sum + i);
        lowest.add(path);
    });
    return lowest.get();
}

void SgmPaths::startFront(uint8_t* front) const {
    Columns& columns = *reinterpret_cast<Columns*>(front);
    columns = {};
    // One cell per column and a spare one, at first in order. Zero costs with a least of 0 make
    // the first pixel's path its plain matching cost.
    std::iota(std::begin(columns.cell), std::end(columns.cell), uint8_t{0});
    uint8_t* const cells = front + stripSize() - (kStrip + 1) * cellSize_;
    for (int i = 0; i <= kStrip; ++i) resetCell(cell(cells, i));
}

/// Takes the vertical paths of a strip through `rows`, downward for direction 1 and upward for -1.
template <SgmPaths::Use use, class Sum>
void SgmPaths::walk(uint8_t* front, int strip, Range rows, int direction, const CostVolume<Sum>& sums) const {
    const int left = strip * kStrip, right = std::min(left + kStrip, region_.width);
    Columns& columns = *reinterpret_cast<Columns*>(front);
    uint8_t* const cells = front + stripSize() - (kStrip + 1) * cellSize_;
    uint8_t* column[kStrip + 1];
    uint8_t least[kStrip];
    for (int i = 0; i <= kStrip; ++i) column[i] = cell(cells, columns.cell[i]);
    std::copy_n(columns.least, kStrip, least);
    // Each step writes to the spare cell, and the column's old cell becomes the next spare.
    // Nothing is copied, and `step` never overwrites costs that it still has to read.
    uint8_t* spare = column[kStrip];

    const auto inside = [&](int y) { return 0 <= y && y < region_.height; };
    const int begin = direction > 0 ? rows.begin : rows.end - 1;
    for (int y = begin, n = 0; n < rows.length(); y += direction, ++n) {
        const Range span = region_.span(y);
        const uint8_t* const here = guide_.row(y);
        // At the frame's edge a row is compared with itself, which gives a guide step of 0.
        const uint8_t* const there = guide_.row(inside(y - direction) ? y - direction : y);
        const ptrdiff_t next = inside(y + direction) ? direction * costs_.pitch : 0;  // 0 if packed
        // A column outside the row's span keeps its cell and its least, so its path goes on from
        // there when a span covers it again.
        for (int x = std::max(span.begin, left); x < std::min(span.end, right); ++x) {
            const int i = x - left;
            prefetch(costs_.at(x, y) + next);
            Sum* const sum = use == Use::nothing ? nullptr : sums.at(x, y);
            least[i] =
                step<use>(column[i], spare, least[i], std::abs(here[x] - there[x]), costs_.at(x, y), sum);
            std::swap(column[i], spare);
        }
    }

    // Stores the cells' order as indices, not pointers, because enterParts copies whole fronts to
    // other addresses. After one full row of three columns, cells 0, 1, 2 and spare 3 have become
    // 3, 0, 1 and spare 2.
    column[kStrip] = spare;
    for (int i = 0; i <= kStrip; ++i)
        columns.cell[i] = static_cast<uint8_t>((column[i] - kGuard - cells) / cellSize_);
    std::copy_n(least, kStrip, columns.least);
}

// Front 0 goes down the frame; front i + 1 holds the upward paths as they enter part i from below.
// These are found from the bottom up without sums: with 3 parts, front 3 is fresh, front 2 has
// passed part 2, and front 1 parts 2 and 1.
Status SgmPaths::enterParts(QcvParallelPool* pool, int parts) {
    parts_ = parts;
    fronts_ = Buf<uint8_t>::alloc((parts + int64_t{1}) * strips() * stripSize());
    if (!fronts_) return Status::noMemory;
    forBands(pool, strips(), {strips()}, [&](int strip, int, int) {
        startFront(front(0, strip));
        startFront(front(parts, strip));
        for (int i = parts - 1; i > 0; --i) {
            std::copy_n(front(i + 1, strip), stripSize(), front(i, strip));
            walk<Use::nothing>(front(i, strip), strip, part(i), -1, CostVolume<uint8_t>{});
        }
    });
    return Status::ok;
}

template <class Sum>
void SgmPaths::vertical(QcvParallelPool* pool, int i, const CostVolume<Sum>& sums) {
    // Strips can run in parallel, as vertical paths stay in their columns. The downward walk
    // overwrites old sums, so it comes first. Both walks move their fronts on, so each part may be
    // taken just once.
    forBands(pool, strips(), {strips()}, [&](int strip, int, int) {
        walk<Use::start>(front(0, strip), strip, part(i), 1, sums);
        walk<Use::add>(front(1 + i, strip), strip, part(i), -1, sums);
    });
}

template <class Sum>
void SgmPaths::addHorizontal(int y, const CostVolume<Sum>& sums, uint8_t* memory) const {
    const Range span = region_.span(y);
    // An empty span has no first or last pixel to start a path from.
    if (span.empty()) return;
    const uint8_t* const guide = guide_.row(y) + span.begin;
    const uint8_t* const costs = costs_.at(span.begin, y);
    Sum* const rowSums = sums.at(span.begin, y);
    const ptrdiff_t count = costs_.dispCount;
    struct Path {
        uint8_t *from, *to;
        int lastGuide;
        uint8_t least;
    };
    // Each path takes two cells, so `memory` must hold four. The first pixel is compared with
    // itself and gets a guide step of 0.
    const auto start = [&](int firstCell, int i) {
        const Path path{cell(memory, firstCell), cell(memory, firstCell + 1), guide[i], 0};
        resetCell(path.from);
        resetCell(path.to);
        return path;
    };
    const auto advance = [&](Path & p, int i) __attribute__((always_inline)) {
        p.least = step<Use::add>(p.from, p.to, p.least, std::abs(guide[i] - p.lastGuide), costs + i * count,
                                 rowSums + i * count);
        p.lastGuide = guide[i];
        std::swap(p.from, p.to);
    };
    // Side by side, as each path waits for its own last pixel only.
    const int last = span.length() - 1;
    Path rightward = start(0, 0), leftward = start(2, last);
    for (int i = 0; i <= last; ++i) {
        advance(rightward, i);
        advance(leftward, last - i);
    }
}

// The templates are defined here only, so another type of sum needs its own lines.
template void SgmPaths::vertical(QcvParallelPool*, int, const CostVolume<uint8_t>&);
template void SgmPaths::vertical(QcvParallelPool*, int, const CostVolume<int16_t>&);
template void SgmPaths::addHorizontal(int, const CostVolume<uint8_t>&, uint8_t*) const;
template void SgmPaths::addHorizontal(int, const CostVolume<int16_t>&, uint8_t*) const;

}  // namespace tov
