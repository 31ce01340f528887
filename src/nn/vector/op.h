// What the operators of the vector back end share. Their tensors have gaps, which tensor() knows: float
// planes take a multiple of 4 elements, 8-bit rows one of 8 bytes. Kernels may run over the gaps.
//
// An operator is a function of the net, its state and its record, the latter two by their offsets:
//
//     NetStatus runClamp(TovN_Net_Stru* net, uint32_t openv, uint32_t op);
//
// classes.def lists it. One that other libraries call by its parts has a line in slots.def as well, and its
// function is called mf_TovN_..._run. The portable back end judges all of them in the tests.
//
// Working memory: Buf<float>::alloc(count, scratch(net)).
#pragma once

#include <cmath>

#include "nn/graph/scratch.h"
#include "nn/portable/operator.h"

namespace tov::nn::vector {

using portable::holds;
using portable::kSkipped;
using portable::offsetOf;
using portable::sameSize;

/// Where a message comes from. Those who read logs know these names and lines; they aren't those of the
/// source.
struct Place {
    const char* routine;
    int line;
};

/// Logs a line that begins with the place, and returns the status.
[[gnu::format(printf, 3, 4)]] NetStatus fail(Place place, NetStatus status, const char* format, ...);

/// What brings the integer sums of 8-bit operators back to the output's scale. These work in floats, unlike
/// the portable ones, so results may differ by one.
inline float scaleOf(int32_t multiplier, uint32_t shift) {
    return static_cast<float>(multiplier) / std::ldexp(1.0f, static_cast<int>(shift));
}

/// To round, add a half before.
inline uint8_t toByte(float x) {
    const float low = x > 0 ? x : 0;
    // By way of 32 bits the compiler converts vectors.
    return static_cast<uint8_t>(static_cast<int32_t>(low < 255 ? low : 255));
}

}  // namespace tov::nn::vector
