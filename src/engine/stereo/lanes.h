// Loops over the disparities of a pixel, 32 bytes at a time and then in smaller steps.
#pragma once

#include "base/vec.h"

namespace tov {

/// Calls step(V{}, i) for i from 0 up to `count`, where V is a vector of as many bytes as fit.
template <class Step>
[[gnu::always_inline]] inline void forLanes(int count, Step&& step) {
    int i = 0;
    for (; i + 32 <= count; i += 32) step(Vec<uint8_t, 32>{}, i);
    for (; i + 16 <= count; i += 16) step(Vec<uint8_t, 16>{}, i);
    for (; i + 8 <= count; i += 8) step(Vec<uint8_t, 8>{}, i);
    for (; i < count; ++i) step(Vec<uint8_t, 1>{}, i);
}

}  // namespace tov
