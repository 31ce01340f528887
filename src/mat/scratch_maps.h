// Working maps of a stage, all of one size and in one block.
//
//     const ScratchMaps<2> maps(width, height);
//     if (!maps) return Status::noMemory;
//     const auto [mask, edges] = maps.planes;
#pragma once

#include <array>

#include "base/buf.h"

namespace tov {

template <size_t N>
class ScratchMaps {
  public:
    ScratchMaps(int width, int height) : memory_(Buf<uint8_t>::alloc(int64_t{width} * height * int64_t{N})) {
        if (!memory_) return;
        for (size_t i = 0; i < N; ++i) {
            planes[i] = {memory_.data() + int64_t{width} * height * static_cast<int64_t>(i), width, height,
                         width};
        }
    }
    explicit operator bool() const { return static_cast<bool>(memory_); }

    std::array<Plane<uint8_t>, N> planes;

  private:
    Buf<uint8_t> memory_;
};

}  // namespace tov
