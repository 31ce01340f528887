// Connected regions of equal value in 8-bit label images: find one from a seed, measure it, give it another
// label. The usual pass judges each region by its size and shape:
//
//     TOV_TRY(judgeRegions(mask, {255, 128}, 8, [](const FloodStats& region) {
//         return region.area < 64 ? 0 : 128;
//     }));
#pragma once

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "base/buf.h"
#include "base/status.h"
#include "tovalin/types.h"

namespace tov {

/// What a fill covered; the bounds are inclusive. Area 0: the seed lay outside or had the new label already.
struct FloodStats {
    uint32_t area = 0;
    int minX = 0, minY = 0, maxX = 0, maxY = 0;

    int width() const { return maxX - minX + 1; }
    int height() const { return maxY - minY + 1; }
    /// The longer side of the bounds by the shorter one, and the part of them that is covered.
    float elongation() const {
        return static_cast<float>(std::max(width(), height())) /
               static_cast<float>(std::min(width(), height()));
    }
    float filling() const { return static_cast<float>(area) / static_cast<float>(width() * height()); }
};

/// Fills run by run. The queue of runs is made once for an image and serves any number of fills.
class FloodFill {
  public:
    explicit FloodFill(Plane<uint8_t> labels);

    /// False without memory. A rare, finely branched region outgrows the queue; when there is no more memory
    /// for it, the region is filled in part and the object false from then on.
    explicit operator bool() const { return complete_; }

    /// Gives the region of the seed the label `value`. Connectivity 8 crosses corners; any other value
    /// doesn't. onPixel(x, y) is called once for every pixel, the seed first.
    template <class OnPixel>
    FloodStats operator()(__tag_point seed, uint8_t value, int connectivity, OnPixel onPixel) {
        if (seed.x < 0 || seed.y < 0 || seed.x >= labels_.width || seed.y >= labels_.height) return {};
        const uint8_t old = labels_.at(seed.x, seed.y);
        if (old == value) return {};
        const auto same = [old](uint8_t label, int, int) { return label == old; };
        return where(seed, value, connectivity, same, onPixel);
    }

    /// Gives `value` to the seed and everything that it reaches over pixels for which joins(label, x, y)
    /// holds. None with that label may.
    template <class Joins, class OnPixel>
    FloodStats where(__tag_point seed, uint8_t value, int connectivity, Joins joins, OnPixel onPixel) {
        if (!complete_) return {};
        value_ = value;
        reach_ = connectivity == 8 ? 1 : 0;

        FloodStats stats{0, seed.x, seed.y, seed.x, seed.y};
        const Run first = fillRun(seed.x, seed.y, true, joins, onPixel);
        push({first, seed.y, {first.right + 1, first.right}, 1});  // an empty parent: both rows are new
        while (pending_ > 0) {
            const FloodSegment s = pop();
            stats.area += static_cast<uint32_t>(s.run.right - s.run.left + 1);
            stats.minX = std::min(stats.minX, s.run.left);
            stats.maxX = std::max(stats.maxX, s.run.right);
            stats.minY = std::min(stats.minY, s.y);
            stats.maxY = std::max(stats.maxY, s.y);
            // On the parent's row, only what the parent doesn't cover is new.
            scan(s, -s.toParent, {s.run.left - reach_, s.run.right + reach_}, joins, onPixel);
            scan(s, s.toParent, {s.run.left - reach_, s.parent.left - 1}, joins, onPixel);
            scan(s, s.toParent, {s.parent.right + 1, s.run.right + reach_}, joins, onPixel);
        }
        return stats;
    }

    FloodStats operator()(__tag_point seed, uint8_t value, int connectivity) {
        return (*this)(seed, value, connectivity, [](int, int) {});
    }

  private:
    struct Run {
        int left, right;
    };
    /// A filled run whose neighbours are still to be looked at, and the run on the next row that led to it.
    struct FloodSegment {
        Run run;
        int y;
        Run parent;
        int toParent;  // -1 or 1 row
    };

    /// Fills every run of the region that begins or goes on in `range` of a row next to the segment.
    template <class Joins, class OnPixel>
    void scan(const FloodSegment& s, int direction, Run range, const Joins& joins, OnPixel& onPixel) {
        const int y = s.y + direction;
        if (y < 0 || y >= labels_.height) return;
        const uint8_t* const row = labels_.row(y);
        const int end = std::min(range.right, labels_.width - 1);
        for (int x = std::max(range.left, 0); x <= end; ++x) {
            if (!joins(row[x], x, y)) continue;
            const Run run = fillRun(x, y, false, joins, onPixel);
            push({run, y, s.run, -direction});
            x = run.right + 1;
        }
    }

    /// Which side is filled first decides between equals in floodFillMaxChroma.
    template <class Joins, class OnPixel>
    Run fillRun(int x, int y, bool rightFirst, const Joins& joins, OnPixel& onPixel) {
        uint8_t* const row = labels_.row(y);
        const auto fill = [&](int at) {
            row[at] = value_;
            onPixel(at, y);
        };
        Run run{x, x};
        const auto growRight = [&] {
            while (run.right + 1 < labels_.width && joins(row[run.right + 1], run.right + 1, y))
                fill(++run.right);
        };
        fill(x);
        if (rightFirst) growRight();
        while (run.left > 0 && joins(row[run.left - 1], run.left - 1, y)) fill(--run.left);
        if (!rightFirst) growRight();
        return run;
    }

    void push(const FloodSegment& s) {
        if (pending_ == queue_.size() && !grow()) return;
        const int64_t at = read_ + pending_++;
        queue_[at < queue_.size() ? at : at - queue_.size()] = s;
    }
    FloodSegment pop() {
        const FloodSegment s = queue_[read_];
        read_ = read_ + 1 == queue_.size() ? 0 : read_ + 1;
        --pending_;
        return s;
    }
    bool grow();

    Plane<uint8_t> labels_;
    Buf<FloodSegment> queue_;  // a ring: `pending_` segments from `read_` on
    int64_t read_ = 0, pending_ = 0;
    bool complete_;
    uint8_t value_ = 0;
    int reach_ = 0;
};

/// Calls body(fill, seed) for each region of `value` in reading order. The body gives it another label, with
/// any of the fills here.
template <class Body>
Status forRegions(Plane<uint8_t> labels, uint8_t value, Body body) {
    FloodFill fill(labels);
    if (!fill) return Status::noMemory;
    for (int y = 0; y < labels.height; ++y) {
        uint8_t* const row = labels.row(y);
        for (int x = 0; x < labels.width; ++x) {
            const void* const next = std::memchr(row + x, value, static_cast<size_t>(labels.width - x));
            if (!next) break;
            x = static_cast<int>(static_cast<const uint8_t*>(next) - row);
            body(fill, __tag_point{x, y});
            if (!fill) return Status::noMemory;
        }
    }
    return Status::ok;
}

struct JudgedLabels {
    uint8_t value;  ///< of the regions
    uint8_t seen;   ///< theirs while they are measured; nothing next to them may have it
};
/// Gives every region of `labels.value` the label that judge(stats) returns.
template <class Judge>
Status judgeRegions(Plane<uint8_t> mask, JudgedLabels labels, int connectivity, Judge judge) {
    return forRegions(mask, labels.value, [&](FloodFill& fill, __tag_point seed) {
        const FloodStats region = fill(seed, labels.seen, connectivity);
        if (fill) fill(seed, static_cast<uint8_t>(judge(region)), connectivity);
    });
}

/// The fill alone, beside those that also look at other images or paint them.
inline FloodStats floodFill(FloodFill& fill, __tag_point seed, uint8_t value, int connectivity) {
    return fill(seed, value, connectivity);
}

/// With the rounded mean of `values` over the region.
inline FloodStats floodFillMean(FloodFill& fill, __tag_point seed, uint8_t value, int connectivity,
                                Plane<const uint8_t> values, int& mean) {
    uint32_t sum = 0;
    const FloodStats s = fill(seed, value, connectivity, [&](int x, int y) { sum += values.at(x, y); });
    if (s.area) mean = static_cast<int>(static_cast<float>(sum) / static_cast<float>(s.area) + 0.5f);
    return s;
}

/// With the number of the region's pixels that are set in `mask`.
inline FloodStats floodFillCount(FloodFill& fill, __tag_point seed, uint8_t value, int connectivity,
                                 Plane<const uint8_t> mask, uint32_t& count) {
    count = 0;
    return fill(seed, value, connectivity, [&](int x, int y) { count += mask.at(x, y) != 0; });
}

/// With the most colourful pair of the region, the first one met among equals.
inline FloodStats floodFillMaxChroma(FloodFill& fill, __tag_point seed, uint8_t value, int connectivity,
                                     Plane<const ChromaPair> pairs, ChromaPair& best) {
    const auto strength = [](ChromaPair p) { return std::abs(p.v - 128) + std::abs(p.u - 128); };
    int most = -1;
    return fill(seed, value, connectivity, [&](int x, int y) {
        const ChromaPair p = pairs.at(x, y);
        if (strength(p) <= most) return;
        most = strength(p);
        best = p;
    });
}

/// With the numbers of the region's pixels that are set in two masks.
inline FloodStats floodFillCount2(FloodFill& fill, __tag_point seed, uint8_t value, int connectivity,
                                  Plane<const uint8_t> mask1, Plane<const uint8_t> mask2, uint32_t& count1,
                                  uint32_t& count2) {
    count1 = count2 = 0;
    return fill(seed, value, connectivity, [&](int x, int y) {
        count1 += mask1.at(x, y) != 0;
        count2 += mask2.at(x, y) != 0;
    });
}

/// Paints `colour` into `pairs` all over the region.
inline FloodStats floodFillPaint(FloodFill& fill, __tag_point seed, uint8_t value, int connectivity,
                                 Plane<ChromaPair> pairs, ChromaPair colour) {
    return fill(seed, value, connectivity, [&](int x, int y) { pairs.at(x, y) = colour; });
}
inline constexpr auto& floodFillPaintAlt = floodFillPaint;

}  // namespace tov
