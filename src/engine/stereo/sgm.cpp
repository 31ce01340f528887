#include "engine/stereo/sgm.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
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
    for (int step = 0; step < 256; ++step) sgmP2Table_[step] = static_cast<uint8_t>(largeStep(scale, step));
}

/// No costs yet, and none on either side of them that a path could come from.
void SgmPaths::resetCell(uint8_t* cell) const {
    std::memset(cell, 0, costs_.dispCount);
    cell[-1] = cell[costs_.dispCount] = kMost;
}

/// One pixel of a path. Returns the smallest of its costs. `from` and `to` are different cells.
template <bool Add, class Sum>
[[gnu::always_inline]] inline uint8_t SgmPaths::step(const uint8_t* from, uint8_t* to, int least,
                                                     int guideStep, const uint8_t* cost, Sum* sum) const {
    const auto anywhere = static_cast<uint8_t>(std::min(sgmP2Table_[guideStep] + least, kMost));
    const auto before = static_cast<uint8_t>(least), p1 = static_cast<uint8_t>(p1_);
    Lowest lowest;
    forLanes(costs_.dispCount, [&](auto v, int i) {
        using V = decltype(v);
        const V beside = vmin(load<V>(from + i - 1), load<V>(from + i + 1));
        const V oneAway = vmin(beside, splat<V>(kMost - p1)) + p1;
        const V best = vmin(vmin(load<V>(from + i), oneAway), splat<V>(anywhere));
        const V path = best - before + load<V>(cost + i);
        store(to + i, path);
        writeSum<Add>(path, sum + i);
        lowest.add(path);
    });
    return lowest.get();
}

template <class Sum>
Status SgmPaths::vertical(QcvParallelPool* pool, const CostVolume<Sum>& sums) const {
    // Strips of columns that a path's state of fits a first-level cache.
    constexpr int kStrip = 64;
    const int strips = (region_.width + kStrip - 1) / kStrip;
    const int64_t cells = kStrip + 1;  // one spare, so that a pixel can be written beside its predecessor
    const Buf<uint8_t> memory = Buf<uint8_t>::alloc(strips * cells * cellSize_);
    if (!memory) return Status::noMemory;

    forBands(pool, strips, {strips}, [&](int strip, int, int) {
        const int left = strip * kStrip, right = std::min(left + kStrip, region_.width);
        uint8_t* const base = memory.data() + strip * cells * cellSize_;
        uint8_t* column[kStrip];
        uint8_t least[kStrip];

        const auto run = [&](int begin, int end, int direction, auto add) {
            uint8_t* spare = cell(base, kStrip);
            resetCell(spare);
            for (int i = 0; i < kStrip; ++i) {
                column[i] = cell(base, i);
                resetCell(column[i]);
                least[i] = 0;
            }
            for (int y = begin; y != end; y += direction) {
                const Range span = region_.span(y);
                const uint8_t* const here = guide_.row(y);
                const uint8_t* const there = guide_.row(y == begin ? y : y - direction);
                const ptrdiff_t next = y + direction == end ? 0 : direction * costs_.pitch;  // 0 if packed
                for (int x = std::max(span.begin, left); x < std::min(span.end, right); ++x) {
                    const int i = x - left;
                    prefetch(costs_.at(x, y) + next);
                    least[i] = step<add.value>(column[i], spare, least[i], std::abs(here[x] - there[x]),
                                               costs_.at(x, y), sums.at(x, y));
                    std::swap(column[i], spare);
                }
            }
        };
        run(0, region_.height, 1, std::false_type{});
        run(region_.height - 1, -1, -1, std::true_type{});
    });
    return Status::ok;
}

template <class Sum>
void SgmPaths::addHorizontal(int y, const CostVolume<Sum>& sums, uint8_t* memory) const {
    const Range span = region_.span(y);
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
    const auto start = [&](int firstCell, int i) {
        const Path path{cell(memory, firstCell), cell(memory, firstCell + 1), guide[i], 0};
        resetCell(path.from);
        resetCell(path.to);
        return path;
    };
    const auto advance = [&](Path & p, int i) __attribute__((always_inline)) {
        p.least = step<true>(p.from, p.to, p.least, std::abs(guide[i] - p.lastGuide), costs + i * count,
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

template Status SgmPaths::vertical(QcvParallelPool*, const CostVolume<uint8_t>&) const;
template Status SgmPaths::vertical(QcvParallelPool*, const CostVolume<int16_t>&) const;
template void SgmPaths::addHorizontal(int, const CostVolume<uint8_t>&, uint8_t*) const;
template void SgmPaths::addHorizontal(int, const CostVolume<int16_t>&, uint8_t*) const;

}  // namespace tov
