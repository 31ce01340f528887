#pragma once

#include "tensor/lanes.h"

namespace tov::nn::test {

/// a b + c as kernels have it: rounded once, where the processor can.
inline float fused(float a, float b, float c) {
    return multiplyAdd<Rounding::fused>(lanesOf(a), lanesOf(b), lanesOf(c))[0];
}

}  // namespace tov::nn::test
