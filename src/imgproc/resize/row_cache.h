// The last few source rows in the form that a vertical filter needs them, each made once.
#pragma once

#include <algorithm>
#include <array>

#include "base/plane.h"

namespace tov {

/// Gives rows y - 1 to y + 2 for any y; rows outside the image are its outermost ones. `fill(source row,
/// out)` makes a row; `room` holds four of `width` elements.
template <class T, class Fill>
class RowCache {
  public:
    RowCache(Plane<const uint8_t> src, int width, T* room, const Fill& fill)
        : src_(src), width_(width), room_(room), fill_(fill) {
        held_.fill(-1);
    }

    const T* operator[](int y) {
        const int row = std::clamp(y, 0, src_.height - 1);
        T* const out = room_ + ptrdiff_t{row % 4} * width_;
        if (held_[row % 4] != row) fill_(src_.row(row), out);
        held_[row % 4] = row;
        return out;
    }

  private:
    Plane<const uint8_t> src_;
    int width_;
    T* room_;
    const Fill& fill_;
    std::array<int, 4> held_;
};

}  // namespace tov
