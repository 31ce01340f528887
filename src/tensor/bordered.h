// Input maps with their border, copied so that a convolution can read them without asking where it is.
#pragma once

#include "base/buf.h"
#include "base/status.h"
#include "tensor/maps.h"

namespace tov {

/// In each row, columns are sorted by their remainder modulo the stride: neighbouring output pixels then read
/// neighbouring floats whatever the stride.
class Bordered {
  public:
    /// How many output rows to compute from one copy so that it takes about `floats`.
    static int rowsWithin(int floats, const Window& window, int outWidth, int outHeight, int maps);

    /// Room for `maps` input maps, as far as outputs of this size see them.
    static Status make(const Window& window, int outWidth, int outHeight, int maps, MemorySource memory,
                       Bordered& b);

    /// What the output rows from `firstRow` on see of a plane.
    void fill(Maps<const float> plane, int map, int firstRow = 0) const;

    const float* data() const { return start_ + before_; }
    ptrdiff_t mapPitch() const { return rows_ * rowPitch(); }
    /// From one output row to the next.
    ptrdiff_t outputPitch() const { return rowPitch() * window_.strideY; }
    /// Where the pixel under each tap lies, from the one under the first.
    const ptrdiff_t* taps() const { return taps_.data(); }

  private:
    float* row(int map, int y) const { return start_ + map * mapPitch() + y * rowPitch(); }
    ptrdiff_t rowPitch() const { return static_cast<ptrdiff_t>(part_) * window_.strideX; }
    /// Of column x in its row.
    ptrdiff_t place(int x) const {
        return static_cast<ptrdiff_t>(x % window_.strideX) * part_ + before_ + x / window_.strideX;
    }

    Window window_;
    bool constantBorder_ = false;  ///< the columns beside the input are there from the beginning
    int part_ = 0;                 ///< columns of one remainder, whole vectors
    int before_ = 0;               ///< columns left free, so that the input's own ones start with a vector
    int rows_ = 0;
    Buf<float> data_;
    float* start_ = nullptr;  ///< in `data_`, at the start of a cache line
    Buf<ptrdiff_t> taps_;
};

}  // namespace tov
