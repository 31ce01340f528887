// Which kernel belongs to a blur level. Levels up to `offset` are sharp; from there on a new kernel begins
// every `step` levels.
#pragma once

#include <array>
#include <cstdint>

namespace tov {

/// For each level of an 8-bit map.
struct LevelTable {
    /// Index into the kernels; -1 between sharp and the first kernel, -2 for sharp.
    std::array<int16_t, 256> kernel;
    /// How far the level is on the way to the next kernel, in 1/16384.
    std::array<uint16_t, 256> fraction;
};

LevelTable resampleTableQ14(int offset, int kernelCount, float step);

/// The tables of two blurs in a row: what the first leaves of the way to its next kernel, the second adds.
struct TwoPassTables {
    LevelTable first;  ///< fractions all 0
    LevelTable second;
};
TwoPassTables resampleTableQ14c(int offset, int kernelCount, float firstStep, float secondStep);

/// Picture of the kernel, 0 to `last`, for painting highlights. The map's strongest level has none of its
/// own, but takes that of the level below.
std::array<uint8_t, 256> resampleTableQ14b(int strongest, int offset, int last, float step);

}  // namespace tov
