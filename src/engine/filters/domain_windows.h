// What all passes of the domain transform share: windows that slide over positions, and their means.
#pragma once

#include <cmath>
#include <cstdint>
#include <type_traits>

namespace tov {

/// Positions of 16 bits wrap around, so that only differences count: no window, and no step between two
/// samples, is longer than half of what 16 bits hold.
template <class Position, class Radius>
bool isBefore(Position p, Position at, Radius radius) {
    if constexpr (sizeof(Position) == 2) {
        return static_cast<uint16_t>(at - p) > radius;
    } else {
        return p < at - radius;
    }
}
template <class Position, class Radius>
bool reachesTo(Position p, Position at, Radius radius) {
    if constexpr (sizeof(Position) == 2) {
        return static_cast<uint16_t>(p - at) < radius;
    } else {
        return p < at + radius;
    }
}

/// Calls write(i, sum, count) with the window of each sample: those at positions from `radius` before its own
/// up to, but not including, `radius` behind. It always holds the sample itself.
template <class Sum, class Sample, class Position, class Radius, class Write>
void forWindows(const Sample* samples, const Position* positions, int count, Radius radius, Write&& write) {
    int left = 0, right = 0;
    Sum sum = 0;
    for (int i = 0; i < count; ++i) {
        for (; isBefore(positions[left], positions[i], radius); ++left) sum -= samples[left];
        for (; right <= i || (right < count && reachesTo(positions[right], positions[i], radius)); ++right) {
            sum += samples[right];
        }
        write(i, sum, right - left);
    }
}

/// Whole numbers: up to 100 samples a multiplication by 32768 / count, rounded down, which single precision
/// gives exactly; very bright means of a few counts come out one lower. `half` 0 rounds down.
template <int half = 16384, class Sum>
Sum meanOf(Sum sum, int count) {
    if constexpr (std::is_floating_point_v<Sum>) {
        return sum * (1.0f / static_cast<float>(count));
    } else {
        const auto n = static_cast<Sum>(count);
        if (n > 100) return (sum + n / 2) / n;
        return (static_cast<Sum>(static_cast<int>(32768.0f / static_cast<float>(count))) * sum + half) >> 15;
    }
}

/// The standard deviations of the iterations, counted from 1, halve each time and amount to sigmaS together.
inline float iterationRadius(float sigmaS, int i, int iterations) {
    constexpr float kSqrt3 = 1.7320508f;
    const float all = std::sqrt(std::pow(4.0f, static_cast<float>(iterations)) - 1);
    return sigmaS * kSqrt3 * std::ldexp(1.0f, iterations - i) / all * kSqrt3;
}

}  // namespace tov
