// Working memory of the search for shifts: pieces of the caller's block, one behind the other, or blocks of
// their own where there's none.
#pragma once

#include "base/buf.h"

namespace tov {

class Scratch {
  public:
    Scratch() = default;
    Scratch(uint8_t* block, int32_t* used) : block_(block), used_(used) {}

    /// Bytes that aren't set. `owner` keeps them when they don't belong to the caller's block. Null without
    /// memory.
    uint8_t* take(int64_t bytes, Buf<uint8_t>& owner) {
        if (block_ && used_) {
            uint8_t* const piece = block_ + *used_;
            *used_ += static_cast<int32_t>(bytes);
            return piece;
        }
        owner = Buf<uint8_t>::alloc(bytes);
        return owner.data();
    }

  private:
    uint8_t* block_ = nullptr;
    int32_t* used_ = nullptr;
};

}  // namespace tov
