// Small maps that the defocus stages derive from the blur levels: where they jump, and how sharp each pixel
// still is. All planes of a call have one size.
#pragma once

#include "base/plane.h"
#include "engine/refocus/blur_levels.h"
#include "engine/refocus/level_table.h"
#include "tovalin/parallel.h"

namespace tov {

/// a at weight 0 and b at 255, both exactly.
inline uint8_t blendExactly(int a, int b, int weight) {
    weight += weight >> 7;
    return static_cast<uint8_t>((a * (256 - weight) + b * weight + 128) >> 8);
}

/// Marks blurred pixels beside sharp ones: 255 where the lowest level around is close to the sharp ones and
/// the pixel's own is well above it.
void diffThresholdMaskMT(QcvParallelPool* pool, Plane<const uint8_t> lowest, Plane<const uint8_t> levels,
                         const LevelRange& range, int topLevel, float step, Plane<uint8_t> jumpMask);

/// Clears `map` where the mask isn't 0.
void maskZeroMT(QcvParallelPool* pool, Plane<const uint8_t> mask, Plane<uint8_t> map);

/// How sharp a level still is: 255 up to `low`, falling evenly to 0 at `high`, which is above it.
struct LevelRamp {
    int low, high;
    int places = 14;  ///< binary ones, by which the fall of each level is rounded down
};
void levelRampMT(QcvParallelPool* pool, Plane<const uint8_t> levels, LevelRamp ramp, Plane<uint8_t> weights);

/// From sharp levels to where the first kernels have set in.
LevelRamp sharpRamp(const LevelRange& range);
/// The same for two blurs in a row: from the last level that the second one leaves alone to the first one
/// that the first blurs. Levels are below `count`.
LevelRamp sharpRamp(const TwoPassTables& tables, int count);

// levelRampMT by one of these ramps.
inline void levelWeightRampMT(QcvParallelPool* pool, Plane<const uint8_t> levels, const LevelRange& range,
                              Plane<uint8_t> weights) {
    levelRampMT(pool, levels, sharpRamp(range), weights);
}
inline void tableWeightRampMT(QcvParallelPool* pool, Plane<const uint8_t> levels, const TwoPassTables& tables,
                              int count, Plane<uint8_t> weights) {
    levelRampMT(pool, levels, sharpRamp(tables, count), weights);
}

}  // namespace tov
