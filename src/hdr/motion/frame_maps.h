// The maps of all frames at one level of the search. Bitmaps are set in about the same share of every frame's
// samples, however it was exposed.
#pragma once

#include "hdr/motion/level_maps.h"
#include "hdr/shot/context.h"

namespace tov {

/// The reference, the darkest and the brightest frame; null where there's none.
struct FrameMaps {
    std::array<const uint8_t*, 3> planes{};
    std::array<uint8_t*, 3> maps{};
};

using FrameThresholds = std::array<int32_t, 3>;
using FrameLumas = std::array<const uint32_t*, 3>;  ///< histograms

/// Of the registered frames.
FrameLumas lumasOf(const ShotExposures& exposures);

/// Half of the samples count up to the reference's threshold, and as near to as many up to the others'. A
/// frame without a histogram keeps its threshold.
void balanceThresholds(const FrameLumas& histograms, FrameThresholds& thresholds);

Status makeBitmaps(const FrameMaps& frames, const LevelShape& level, const MapShape& shape,
                   const FrameThresholds& thresholds, Scratch& scratch);
Status makeGradientMaps(const FrameMaps& frames, const LevelShape& level, const MapShape& shape);

/// Where the thresholds come from: `state` of KME_ComputeBitmaps3Interleave.
enum ThresholdState { kFromLevel = 0, kFromFrames = 1, kKept = 2 };

/// Once for a search: the first level sets them, and `state` says so to the others. `registered` is for
/// kFromFrames alone.
void setThresholds(const FrameLumas& registered, const FrameMaps& frames, const LevelShape& level,
                   int32_t& state, FrameThresholds& thresholds);
/// The same for blocks, always from their own samples.
void setBlockThresholds(const FrameMaps& frames, const LevelShape& level, int32_t& state,
                        FrameThresholds& thresholds);

}  // namespace tov
