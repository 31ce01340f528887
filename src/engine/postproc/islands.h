// Islands of a map: 4-connected sets of values above a floor whose neighbours differ by little.
//
//     Islands islands(map, 0, 3);
//     if (!islands) return Status::noMemory;
//     islands.find(pool);
//     islands.forSmall(y, 64, [&](int begin, int end) { ... });
#pragma once

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "base/buf.h"
#include "imgproc/parallel/bands.h"

namespace tov {

/// T is the type of the map's values. Runs of one row have successive numbers.
template <class T>
class Islands {
  public:
    Islands(Plane<T> map, int floor, int maxDiff)
        : map_(map),
          floor_(floor),
          maxDiff_(maxDiff),
          runMemory_(Buf<Run>::alloc(int64_t{map.width} * map.height)),
          rowMemory_(Buf<RowRuns>::alloc(map.height)),
          runs_(runMemory_.data()),
          rows_(rowMemory_.data()) {}

    explicit operator bool() const { return runMemory_ && rowMemory_; }

    /// `joined`: whole islands. Otherwise those that cross one of the seams between four bands of rows count
    /// as islands of their own on either side.
    void find(QcvParallelPool* pool, bool joined = true) {
        const BandRule rule = bands(4);
        forBands(pool, map_.height, rule, [this](int first, int end, int) {
            int32_t count = first * map_.width;  // as if every pixel before were a run
            for (int y = first; y < end; ++y) {
                rows_[y].begin = count;
                count = findRuns(map_.row(y), map_.width, count);
                rows_[y].end = count;
                if (y > first) joinRows(y);
            }
        });
        if (!joined) return;
        for (int band = 1; band < rule.count; ++band) {
            const int seam = rule.first(map_.height, band);
            if (seam > 0) joinRows(seam);
        }
    }

    /// Calls body(begin, end) for the runs of row y that belong to islands of `largest` pixels or fewer. The
    /// body may change the map.
    template <class Body>
    void forSmall(int y, int largest, Body&& body) const {
        for (int32_t i = rows_[y].begin; i < rows_[y].end; ++i) {
            int32_t root = i;
            while (runs_[root].parent >= 0) root = runs_[root].parent;
            if (-runs_[root].parent <= largest) body(runs_[i].begin, runs_[i].end);
        }
    }

    /// Gives the pixels of each island its number, from 1 on in reading order, and returns the last one. The
    /// islands' sizes are lost.
    uint32_t number(Plane<uint32_t> labels) {
        constexpr int32_t kNone = std::numeric_limits<int32_t>::min();
        const auto forRuns = [&](auto&& body) {
            for (int y = 0; y < map_.height; ++y) {
                for (int32_t i = rows_[y].begin; i < rows_[y].end; ++i) body(y, runs_[i], runs_[root(i)]);
            }
        };
        forRuns([](int, const Run&, Run& top) { top.parent = kNone; });
        int32_t last = 0;
        forRuns([&](int y, const Run& run, Run& top) {
            if (top.parent == kNone) top.parent = -++last;
            std::fill(labels.row(y) + run.begin, labels.row(y) + run.end, static_cast<uint32_t>(-top.parent));
        });
        return static_cast<uint32_t>(last);
    }

  private:
    /// Connected values of one row, columns [begin, end). Runs that belong together form a tree.
    struct Run {
        int32_t parent;  ///< another run's number; at the root, minus the island's pixels
        uint16_t begin, end;
    };
    struct RowRuns {
        int32_t begin, end;
    };

    bool valid(int value) const { return value > floor_; }
    bool connected(int a, int b) const { return std::abs(a - b) <= maxDiff_; }

    int32_t findRuns(const T* row, int width, int32_t count) {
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

    /// Joins the runs of rows y - 1 and y that touch where their values are close.
    void joinRows(int y) {
        const T *const above = map_.row(y - 1), *const row = map_.row(y);
        int32_t a = rows_[y - 1].begin, b = rows_[y].begin;
        while (a < rows_[y - 1].end && b < rows_[y].end) {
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

    Plane<T> map_;
    int floor_, maxDiff_;
    Buf<Run> runMemory_;
    Buf<RowRuns> rowMemory_;
    Run* runs_;
    RowRuns* rows_;
};

}  // namespace tov
