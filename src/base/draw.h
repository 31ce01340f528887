// Draws for fits that try many small samples. Every search draws the same ones: a picture's depth must not be
// a matter of luck.
#pragma once

#include <cstdint>

namespace tov {

class Draw {
  public:
    /// From 0 to n - 1.
    int below(int n) {
        state_ = (state_ & UINT32_MAX) * 4164903690u + (state_ >> 32);
        return static_cast<int>((static_cast<uint32_t>(state_) >> 3) % static_cast<uint32_t>(n));
    }

  private:
    uint64_t state_ = UINT64_MAX;
};

}  // namespace tov
