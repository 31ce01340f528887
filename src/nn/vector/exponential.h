// The exponential function of the vector back end.
#pragma once

#include <bit>
#include <cmath>
#include <cstdint>

namespace tov::nn::vector {

/// e^x, off by a few units in the last place: 0 below -88, and from 88.4 on the last finite value. Has no
/// branches, so that a loop over it becomes vectors.
inline float exponential(float x) {
    constexpr float kMost = 88.37625885f, kPerPower = 1.442695022f;
    // ln 2 in two parts: products of the first one with small integers are exact.
    constexpr float kLn2 = 0.693359375f, kLn2Rest = -2.121944417e-4f;
    // Two comparisons would become branches.
    const float size = std::abs(x);
    x = std::copysign(size > kMost ? kMost : size, x);
    // Added to this number, the nearest integer stands in the lowest bits.
    constexpr float kIntegers = 12582912;
    const float shifted = x * kPerPower + kIntegers, power = shifted - kIntegers;
    x = x - power * kLn2 - power * kLn2Rest;

    float y = 1.987569121e-4f * x + 1.398199936e-3f;
    y = y * x + 8.333452046e-3f;
    y = y * x + 4.166579619e-2f;
    y = y * x + 1.666666567e-1f;
    y = y * x + 0.5f;
    y = y * (x * x) + x + 1.0f;
    return y * std::bit_cast<float>((std::bit_cast<uint32_t>(shifted) << 23) + 0x3F800000u);
}

}  // namespace tov::nn::vector
