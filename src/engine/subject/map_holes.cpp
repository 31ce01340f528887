#include "engine/subject/map_holes.h"

#include <algorithm>
#include <cstdlib>

#include "base/buf.h"
#include "engine/filters/morphology.h"
#include "engine/mat/regions.h"

namespace tov {
namespace {

constexpr __tag_point kSides[] = {{0, 1}, {0, -1}, {1, 0}, {-1, 0}};

/// body(x, y) for the neighbours of a pixel.
template <class Body>
void forSides(Plane<uint8_t> map, int x, int y, Body body) {
    for (const __tag_point side : kSides) {
        const int nx = x + side.x, ny = y + side.y;
        if (nx >= 0 && ny >= 0 && nx < map.width && ny < map.height) body(nx, ny);
    }
}

template <class Body>
void forPixels(Plane<uint8_t> map, Body body) {
    for (int y = 0; y < map.height; ++y)
        for (int x = 0; x < map.width; ++x) body(x, y);
}

void replaceLevel(Plane<uint8_t> map, uint8_t from, uint8_t to) {
    for (int y = 0; y < map.height; ++y) std::replace(map.row(y), map.row(y) + map.width, from, to);
}

/// Sets of pixels, kept as runs of rows; joined runs lead to one of them, which knows the set's size.
class Islands {
  public:
    Islands(PlatMemHandle memory, Plane<uint8_t> map)
        : runs_(Buf<Run>::alloc(int64_t{map.width} * map.height, memory)),
          ids_(Buf<int32_t>::alloc(int64_t{2} * map.width, memory)),
          above_(map.width) {}
    explicit operator bool() const { return runs_ && ids_; }

    /// The pixels of a row from left to right, each with whether it belongs to the one before.
    void add(int x, int y, bool toLeft) {
        if (x == 0) std::swap(above_, here_);
        if (!toLeft) runs_[count_] = {x, x, y, count_, 0}, ++count_;
        Run& run = runs_[count_ - 1];
        ++run.end;
        ++run.size;
        ids_[here_ + x] = count_ - 1;
    }
    void joinAbove(int x) {
        const int32_t a = find(ids_[above_ + x]), b = find(ids_[here_ + x]);
        if (a == b) return;
        runs_[b].parent = a;
        runs_[a].size += runs_[b].size;
    }
    template <class Body>
    void forSmall(int largest, Body body) {
        for (int32_t i = 0; i < count_; ++i)
            if (runs_[find(i)].size <= largest) body(runs_[i].left, runs_[i].end, runs_[i].y);
    }

  private:
    struct Run {
        int32_t left, end, y, parent, size;
    };
    int32_t find(int32_t run) {
        while (runs_[run].parent != run) run = runs_[run].parent = runs_[runs_[run].parent].parent;
        return run;
    }

    Buf<Run> runs_;
    Buf<int32_t> ids_;  // the run of each pixel of two rows
    int32_t here_ = 0, above_;
    int32_t count_ = 0;
};

Status fillFromRims(PlatMemHandle memory, Plane<uint8_t> map) {
    constexpr uint8_t kMeasured = 255;  // no level of the map by now
    FloodFill fill(map, memory);
    forPixels(map, [&](int x, int y) {
        if (map.at(x, y) != 0) return;
        uint8_t farthest = 0;
        const FloodStats hole = fill({x, y}, kMeasured, 4, [&](int px, int py) {
            forSides(map, px, py, [&](int nx, int ny) {
                const uint8_t level = map.at(nx, ny);
                if (level != kMeasured) farthest = std::max(farthest, level);
            });
        });
        if (farthest != 0 && hole.area > 0) fill({x, y}, farthest, 4);
    });
    replaceLevel(map, kMeasured, 0);  // all of a map without levels
    return fill ? Status::ok : Status::noMemory;
}

void fillAlongRows(Plane<uint8_t> map) {
    for (int y = 0; y < map.height; ++y) {
        uint8_t* const row = map.row(y);
        for (int x = 1; x < map.width; ++x)
            if (row[x] == 0) row[x] = row[x - 1];
        for (int x = map.width - 2; x >= 0; --x)
            if (row[x] == 0) row[x] = row[x + 1];
    }
}

}  // namespace

Status removeMapSpeckles(PlatMemHandle memory, Plane<uint8_t> map, int maxDiff) {
    constexpr int kLargest = 64;
    Islands islands(memory, map);
    if (!islands) return Status::noMemory;
    const auto joined = [maxDiff](int a, int b) { return a != 0 && b != 0 && std::abs(a - b) <= maxDiff; };
    for (int y = 0; y < map.height; ++y) {
        const uint8_t* const row = map.row(y);
        for (int x = 0; x < map.width; ++x) islands.add(x, y, x > 0 && joined(row[x - 1], row[x]));
        if (y == 0) continue;
        const uint8_t* const above = map.row(y - 1);
        for (int x = 0; x < map.width; ++x)
            if (joined(above[x], row[x])) islands.joinAbove(x);
    }
    islands.forSmall(kLargest,
                     [&](int left, int end, int y) { std::fill(map.row(y) + left, map.row(y) + end, 0); });
    return Status::ok;
}

Status fillMapHoles(QcvParallelPool* pool, PlatMemHandle memory, Plane<uint8_t> map, int disparityRange,
                    HoleFill how) {
    const Buf<uint8_t> scratch = Buf<uint8_t>::alloc(int64_t{map.width} * map.height, memory);
    if (!scratch) return Status::noMemory;
    const Plane<uint8_t> other = scratch.plane(map.width, map.height);
    TOV_TRY(
        removeMapSpeckles(memory, map, static_cast<int>(510.0f / static_cast<float>(disparityRange) + 0.5f)));

    // Narrow holes close at once when they are the highest levels of all.
    replaceLevel(map, 0, 255);
    erode7x7(pool, map, other);
    erode7x7(pool, other, map);
    dilate7x7(pool, map, other);
    dilate7x7(pool, other, map);
    replaceLevel(map, 255, 0);

    if (how == HoleFill::farthest) return fillFromRims(memory, map);
    fillAlongRows(map);
    return Status::ok;
}

}  // namespace tov
