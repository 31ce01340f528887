// A histogram as seventeen levels: the k-th is where k sixteenths of the samples have been met.
#pragma once

#include <array>
#include <cstdint>

namespace tov {

inline constexpr int kTonePoints = 17;
using TonePoints = std::array<uint32_t, kTonePoints>;

/// Points 1 to n. The first one that the histogram doesn't reach stays as it is, the others are 255.
void findTonePoints(const uint32_t* histogram, uint32_t total, uint32_t n, uint32_t* points);

/// 12-bit levels, in order, to those of a curve that lifts the shadows and ends half-way to white.
void matchTonePoints(const uint32_t* in, int n, bool keepFirst, uint32_t* out);

/// 4096 entries through the points (xs, ys), 0 before them, times 2^shift.
void drawToneCurve(const uint32_t* xs, const uint32_t* ys, int n, int shift, uint16_t* curve);

/// The mean level, rounded down; 0 without samples.
int meanLevel(const uint32_t* histogram);

}  // namespace tov
