#include "engine/postproc/speckle.h"

#include <algorithm>
#include <cstdlib>

#include "base/buf.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// Connected disparities of one row, columns [begin, end). Runs that belong together form a tree.
struct Run {
    int32_t parent;  ///< another run's number; at the root, minus the island's pixels
    uint16_t begin, end;
};

/// The islands of some rows. Runs are numbered in reading order.
class Islands {
  public:
    /// `runs` has room for a run per pixel, `rowStarts` for a number per row and one more.
    Islands(Run* runs, int32_t* rowStarts, const SpeckleRule& rule)
        : runs_(runs), rowStarts_(rowStarts), rule_(rule) {}

    void find(Plane<const int16_t> map) {
        int32_t count = 0;
        for (int y = 0; y < map.height; ++y) {
            rowStarts_[y] = count;
            count = findRuns(map.row(y), map.width, count);
            rowStarts_[y + 1] = count;
            if (y > 0) joinRows(map.row(y - 1), map.row(y), y);
        }
    }

    /// Calls body(begin, end) for the runs of row y that belong to islands small enough to go.
    template <class Body>
    void forSmall(int y, Body&& body) {
        for (int32_t i = rowStarts_[y]; i < rowStarts_[y + 1]; ++i) {
            if (-runs_[root(i)].parent <= rule_.maxSize) body(runs_[i].begin, runs_[i].end);
        }
    }

  private:
    bool valid(int value) const { return value > 16 * rule_.minDisp; }
    bool connected(int a, int b) const { return std::abs(a - b) <= rule_.maxDiff; }

    int32_t findRuns(const int16_t* row, int width, int32_t count) {
        for (int x = 0; x < width;) {
            if (!valid(row[x])) {
                ++x;
                continue;
            }
            const int begin = x++;
            while (x < width && valid(row[x]) && connected(row[x], row[x - 1])) ++x;
            runs_[count++] = {begin - x, static_cast<uint16_t>(begin), static_cast<uint16_t>(x)};
        }
        return count;
    }

    /// Joins the runs of rows y - 1 and y that touch where their disparities are close.
    void joinRows(const int16_t* above, const int16_t* row, int y) {
        int32_t a = rowStarts_[y - 1], b = rowStarts_[y];
        while (a < rowStarts_[y] && b < rowStarts_[y + 1]) {
            const int end = std::min(runs_[a].end, runs_[b].end);
            for (int x = std::max(runs_[a].begin, runs_[b].begin); x < end; ++x) {
                if (connected(above[x], row[x])) {
                    join(a, b);
                    break;
                }
            }
            (runs_[a].end <= runs_[b].end ? a : b)++;
        }
    }

    int32_t root(int32_t run) {
        while (runs_[run].parent >= 0) {
            const int32_t parent = runs_[run].parent;
            if (runs_[parent].parent >= 0) runs_[run].parent = runs_[parent].parent;
            run = parent;
        }
        return run;
    }

    void join(int32_t a, int32_t b) {
        a = root(a);
        b = root(b);
        if (a == b) return;
        if (runs_[a].parent > runs_[b].parent) std::swap(a, b);  // the larger island keeps its root
        runs_[a].parent += runs_[b].parent;
        runs_[b].parent = a;
    }

    Run* runs_;
    int32_t* rowStarts_;
    const SpeckleRule& rule_;
};

/// The memory for Islands over a whole map, also when bands of rows have their own.
struct IslandMemory {
    Buf<Run> runs;
    Buf<int32_t> rowStarts;

    IslandMemory(int width, int height, int bands, PlatMemHandle mem)
        : runs(Buf<Run>::alloc(int64_t{width} * height, mem)),
          rowStarts(Buf<int32_t>::alloc(int64_t{height} + bands, mem)) {}
    explicit operator bool() const { return runs && rowStarts; }
};

}  // namespace

Status speckleFilterMT(QcvParallelPool* pool, PlatMemHandle mem, Plane<int16_t> disparity,
                       const Region& region, const SpeckleRule& rule, const SpeckleGate& gate) {
    const BandRule bandRule = bands(pool ? 4 : 1);
    const IslandMemory memory(region.width, region.height, bandRule.count, mem);
    if (!memory) return Status::noMemory;
    const int16_t code = invalidCode(rule.minDisp, Invalid::speckle);
    forBands(pool, region.height, bandRule, [&](int first, int end, int band) {
        Islands islands(memory.runs.data() + int64_t{first} * region.width,
                        memory.rowStarts.data() + first + band, rule);
        islands.find(disparity.rows(first, end));
        for (int y = first; y < end; ++y) {
            int16_t* const row = disparity.row(y);
            const uint8_t* const closed = gate.image ? gate.image.row(y) : nullptr;
            const Range span = region.span(y);
            islands.forSmall(y - first, [&](int begin, int stop) {
                for (int x = std::max(begin, span.begin); x < std::min(stop, span.end); ++x) {
                    if (!closed || closed[x] < gate.threshold) row[x] = code;
                }
            });
        }
    });
    return Status::ok;
}

Status speckleFilter(PlatMemHandle mem, Plane<int16_t> disparity, const Region& region,
                     const SpeckleRule& rule, const Margins& margins) {
    const IslandMemory memory(region.width, region.height, 1, mem);
    if (!memory) return Status::noMemory;
    Islands islands(memory.runs.data(), memory.rowStarts.data(), rule);
    islands.find(disparity);
    const int16_t code = invalidCode(rule.minDisp, Invalid::speckle);
    for (int y = 0; y < region.height; ++y) {
        int16_t* const row = disparity.row(y);
        const Range span = region.span(y);
        const bool whole = !region.rowSpans && (y < margins.top || y >= region.height - margins.bottom);
        const int left = whole ? span.end : span.begin + margins.left, right = span.end - margins.right;
        islands.forSmall(y, [&](int begin, int end) {
            for (int x = std::max(begin, span.begin); x < std::min(end, span.end); ++x) {
                if (x < left || x >= right) row[x] = code;
            }
        });
    }
    return Status::ok;
}

}  // namespace tov
