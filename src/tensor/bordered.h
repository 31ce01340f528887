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
    /// Room for `maps` input maps, as far as outputs of this size see them.
    static Status make(const Window& window, int outWidth, int outHeight, int maps, MemorySource memory,
                       Bordered& b);

    void fill(Maps<const float> plane, int map) const;
    /// Puts another plane in the place of map 0. A constant border is there already.
    void refill(Maps<const float> plane) const;

    const float* data() const { return data_.data(); }
    ptrdiff_t mapPitch() const { return rows_ * rowPitch(); }
    /// From one output row to the next.
    ptrdiff_t outputPitch() const { return rowPitch() * window_.strideY; }
    /// Where the pixel under each tap lies, from the one under the first.
    const ptrdiff_t* taps() const { return taps_.data(); }

  private:
    float* row(int map, int y) const { return data_.data() + map * mapPitch() + y * rowPitch(); }
    ptrdiff_t rowPitch() const { return static_cast<ptrdiff_t>(part_) * window_.strideX; }
    /// Of column x in its row.
    ptrdiff_t place(int x) const {
        return static_cast<ptrdiff_t>(x % window_.strideX) * part_ + x / window_.strideX;
    }

    Window window_;
    int part_ = 0;  ///< columns of one remainder
    int rows_ = 0;
    Buf<float> data_;
    Buf<ptrdiff_t> taps_;
};

}  // namespace tov
