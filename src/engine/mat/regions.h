// Connected regions of equal value in 8-bit label images: find one from a seed, measure it, give it another
// label. The usual pass marks every region once to measure it and once more with the verdict:
//
//     FloodFill fill(mask);
//     if (!fill) return Status::noMemory;
//     for (each pixel of value 255) {
//         const FloodStats region = fill({x, y}, 128, 8);
//         if (region.area < 64) fill({x, y}, 0, 8);
//     }
#pragma once

#include <algorithm>
#include <cstdlib>

#include "base/buf.h"
#include "tovalin/types.h"

namespace tov {

/// What a fill covered; the bounds are inclusive. Area 0: the seed lay outside or had the new label already.
struct FloodStats {
    uint32_t area = 0;
    int minX = 0, minY = 0, maxX = 0, maxY = 0;

    int width() const { return maxX - minX + 1; }
    int height() const { return maxY - minY + 1; }
};

/// A scan-line fill. Its queue is made once for an image size and serves any number of fills.
class FloodFill {
  public:
    /// Sides up to 65535.
    explicit FloodFill(Plane<uint8_t> labels, PlatMemHandle memory = nullptr)
        : labels_(labels),
          capacity_(2 * std::max(labels.width, labels.height) + 2),
          queue_(Buf<Segment>::alloc(capacity_, memory)) {}
    explicit operator bool() const { return static_cast<bool>(queue_); }

    /// Gives the region of the seed the label `value`. Connectivity 8 crosses corners; any other value
    /// doesn't. onPixel(x, y) is called once for every pixel, the seed first.
    template <class OnPixel>
    FloodStats operator()(__tag_point seed, uint8_t value, int connectivity, OnPixel onPixel) {
        if (seed.x < 0 || seed.y < 0 || seed.x >= labels_.width || seed.y >= labels_.height) return {};
        old_ = labels_.at(seed.x, seed.y);
        if (old_ == value) return {};
        value_ = value;
        FloodStats stats{0, seed.x, seed.y, seed.x, seed.y};
        const int reach = connectivity == 8 ? 1 : 0;
        const auto [left, right] = fillRun(seed.x, seed.y, onPixel);
        int read = 0, write = 0;
        const auto push = [&](int y, int l, int r, int parentLeft, int parentRight, int direction) {
            queue_[write] = {static_cast<uint16_t>(y),
                             static_cast<uint16_t>(l),
                             static_cast<uint16_t>(r),
                             parentLeft,
                             parentRight,
                             static_cast<int16_t>(direction)};
            write = write + 1 == capacity_ ? 0 : write + 1;
        };
        push(seed.y, left, right, right + 1, right, 1);
        do {
            const Segment s = queue_[read];
            read = read + 1 == capacity_ ? 0 : read + 1;
            stats.area += static_cast<uint32_t>(s.right - s.left + 1);
            stats.minX = std::min<int>(stats.minX, s.left);
            stats.maxX = std::max<int>(stats.maxX, s.right);
            stats.minY = std::min<int>(stats.minY, s.y);
            stats.maxY = std::max<int>(stats.maxY, s.y);
            const auto scan = [&](int direction, int from, int to) {
                const int y = s.y + direction;
                if (y < 0 || y >= labels_.height) return;
                const uint8_t* const row = labels_.row(y);
                for (int x = std::max(from, 0); x <= std::min(to, labels_.width - 1); ++x) {
                    if (row[x] != old_) continue;
                    const auto [l, r] = fillRun(x, y, onPixel);
                    push(y, l, r, s.left, s.right, -direction);
                    x = r + 1;
                }
            };
            // On the row that this segment was found from, only what the parent doesn't cover is new.
            scan(-s.direction, s.left - reach, s.right + reach);
            scan(s.direction, s.left - reach, s.parentLeft - 1);
            scan(s.direction, s.parentRight + 1, s.right + reach);
        } while (read != write);
        return stats;
    }

    FloodStats operator()(__tag_point seed, uint8_t value, int connectivity) {
        return (*this)(seed, value, connectivity, [](int, int) {});
    }

  private:
    struct Segment {
        uint16_t y, left, right;
        int32_t parentLeft, parentRight;
        int16_t direction;  // toward the row that it was found from
    };
    struct Run {
        int left, right;
    };

    template <class OnPixel>
    Run fillRun(int x, int y, OnPixel& onPixel) {
        uint8_t* const row = labels_.row(y);
        const auto fill = [&](int at) {
            row[at] = value_;
            onPixel(at, y);
        };
        fill(x);
        int left = x, right = x;
        while (right + 1 < labels_.width && row[right + 1] == old_) fill(++right);
        while (left > 0 && row[left - 1] == old_) fill(--left);
        return {left, right};
    }

    Plane<uint8_t> labels_;
    int capacity_;
    Buf<Segment> queue_;
    uint8_t old_ = 0, value_ = 0;
};

/// The fill above, with the rounded mean of `values` over the region.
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

/// Paints `colour` into `pairs` all over the region.
inline FloodStats floodFillPaint(FloodFill& fill, __tag_point seed, uint8_t value, int connectivity,
                                 Plane<ChromaPair> pairs, ChromaPair colour) {
    return fill(seed, value, connectivity, [&](int x, int y) { pairs.at(x, y) = colour; });
}

}  // namespace tov
