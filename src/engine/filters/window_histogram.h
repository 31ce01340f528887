// The median of a square window that moves along a row: a histogram loses one column of pixels and gains the
// next. What `masked_median` and large windows of `median` run on.
//
//     WindowHistogram window(src, radius);
//     for (int x = 0; x < src.width; ++x) out[x] = windowHistogramMedian(window, x, y);
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "base/plane.h"

namespace tov {

/// Values of a row are `step` bytes apart; the plane's width counts them.
template <int step = 1>
class WindowHistogram {
  public:
    WindowHistogram(Plane<const uint8_t> src, int radius)
        : src_(src), radius_(radius), rank_((2 * int64_t{radius} + 1) * (2 * int64_t{radius} + 1) / 2) {}

    /// The median of the (2 radius + 1)^2 pixels around (x, y), edge pixels repeated outside. Quick when the
    /// last call was for (x - 1, y).
    friend uint8_t windowHistogramMedian(WindowHistogram& window, int x, int y) {
        window.moveTo(x, y);
        return window.search();
    }

  private:
    void moveTo(int x, int y) {
        if (y == y_ && x == x_ + 1) {
            changeColumn(x - radius_ - 1, y, -1);
            changeColumn(x + radius_, y, 1);
        } else {
            std::memset(count_, 0, sizeof count_);
            median_ = 0;
            below_ = 0;
            for (int i = -radius_; i <= radius_; ++i) changeColumn(x + i, y, 1);
        }
        x_ = x;
        y_ = y;
    }

    void change(uint8_t value, int by) {
        count_[value] += by;
        below_ += value < median_ ? by : 0;
    }

    void changeColumn(int x, int y, int by) {
        const uint8_t* const column = src_.data + std::clamp(x, 0, src_.width - 1) * step;
        const int top = std::max(y - radius_, 0), bottom = std::min(y + radius_, src_.height - 1);
        for (int i = top; i <= bottom; ++i) change(column[i * src_.pitch], by);
        if (top > y - radius_) change(column[0], by * (top - (y - radius_)));
        if (bottom < y + radius_) change(column[bottom * src_.pitch], by * (y + radius_ - bottom));
    }

    /// Walks from the last median, which is rarely far.
    uint8_t search() {
        while (below_ > rank_) below_ -= count_[--median_];
        while (below_ + count_[median_] <= rank_) below_ += count_[median_++];
        return static_cast<uint8_t>(median_);
    }

    Plane<const uint8_t> src_;
    int radius_;
    int64_t rank_;  ///< of the median, counted from 0
    int x_ = -2, y_ = -1;
    int median_ = 0;
    int64_t below_ = 0;  ///< pixels below median_
    int64_t count_[256];
};

}  // namespace tov
