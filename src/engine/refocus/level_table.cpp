/*
 * Turns the distance of each of the 256 blur levels from `offset` into steps. Position splits the
 * result: its whole part chooses the kernel or picture, and the builders of LevelTable also keep
 * the rest as a fraction. Nothing is kept between calls.
 */
#include "engine/refocus/level_table.h"

#include <algorithm>
#include <cmath>

namespace tov {
namespace {

struct Position {
    int whole;
    float rest;

    // Floor, not a bare cast, so that a level just below `offset` gives -1 instead of 0.
    explicit Position(float t) : whole(static_cast<int>(std::floor(t))), rest(t - std::floor(t)) {}
};

/// Levels per kernel, turned over; a step of 0 means that everything is sharp.
float perStep(float step) { return step > 0 ? 1.0f / step : 0.0f; }

/// In a nearly flat scene a sharp level may lie tens of thousands of kernels below the first one.
int16_t kernelAt(int whole, int count) { return static_cast<int16_t>(std::clamp(whole, -1, count) - 1); }

}  // namespace

LevelTable resampleTableQ14(int offset, int kernelCount, float step) {
    LevelTable table;
    const float scale = perStep(step);
    for (int i = 0; i < 256; ++i) {
        const Position p(scale * static_cast<float>(i - offset));
        table.kernel[i] = kernelAt(p.whole, kernelCount);
        // With offset 10 and step 4, level 17 is 1.75 steps away: kernel 0, fraction 12288.
        table.fraction[i] = static_cast<uint16_t>(p.rest * 16384);
    }
    return table;
}

TwoPassTables resampleTableQ14c(int offset, int kernelCount, float firstStep, float secondStep) {
    TwoPassTables tables{};
    const float firstScale = perStep(firstStep), secondScale = perStep(secondStep);
    for (int i = 0; i < 256; ++i) {
        const auto distance = static_cast<float>(i - offset);
        const Position first(firstScale * distance);
        // The first blur's rest counts as steps of the second: 1.5 and 0.75 steps give 0.75 + 0.5
        // = 1.25, so kernel 0 and fraction 4096.
        const Position second(secondScale * distance + (first.whole < 0 ? 0 : first.rest));
        tables.first.kernel[i] = kernelAt(first.whole, kernelCount);
        tables.second.kernel[i] = kernelAt(second.whole, kernelCount);
        tables.second.fraction[i] =
            second.whole < 0 ? uint16_t{0} : static_cast<uint16_t>(second.rest * 16384);
    }
    return tables;
}

std::array<uint8_t, 256> resampleTableQ14b(int strongest, int offset, int last, float step) {
    std::array<uint8_t, 256> table;
    const float scale = perStep(step);
    for (int i = 0; i < 256; ++i) {
        const int whole = Position(scale * static_cast<float>(i - offset)).whole;
        table[i] = static_cast<uint8_t>(std::clamp(whole, 0, last));
    }
    // Level 0 has none below it to copy.
    if (strongest > 0) table[strongest] = table[strongest - 1];
    return table;
}

}  // namespace tov
