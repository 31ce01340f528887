// Sums that run down the columns of an image, kept only for the rows that a vertical arm can reach.
#pragma once

#include <cstdint>

namespace tov {

/// The sum over the rows from a to b of a column is the difference of its running sums at b and a - 1. A ring
/// of row slots moves down with the row being worked on.
template <class T>
class RunningRows {
  public:
    /// `slots` rows of `rowSize` elements at `data`.
    RunningRows(T* data, int slots, int64_t rowSize) : data_(data), slots_(slots), rowSize_(rowSize) {}

    /// Makes `row` the oldest one.
    void moveTo(int row) {
        first_ = row;
        slot_ = ((row % slots_) + slots_) % slots_;
    }

    /// For rows from the oldest one on, as many as there are slots.
    T* operator[](int row) const {
        int slot = slot_ + row - first_;
        if (slot >= slots_) slot -= slots_;
        return data_ + slot * rowSize_;
    }

  private:
    T* data_;
    int slots_;
    int64_t rowSize_;
    int first_ = 0, slot_ = 0;
};

}  // namespace tov
