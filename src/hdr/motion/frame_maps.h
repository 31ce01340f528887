// The maps of all frames at one level of the search. Bitmaps are set in about the same share of every frame's
// samples, however it was exposed.
#pragma once

#include "hdr/many/context.h"
#include "hdr/motion/level_maps.h"

namespace tov {

/// The reference, the darkest and the brightest frame; null where there's none.
struct FrameMaps {
    std::array<const uint8_t*, 3> planes{};
    std::array<uint8_t*, 3> maps{};
};

/// Half of the samples count up to the reference's threshold, and as near to as many up to the others'. A
/// frame without a histogram keeps its threshold.
void balanceThresholds(const std::array<const uint32_t*, 3>& histograms, std::array<int32_t, 3>& thresholds);

/// Thresholds of this level, from its own samples.
void findThresholds(const FrameMaps& frames, const LevelShape& level, std::array<int32_t, 3>& thresholds);

Status makeBitmaps(const FrameMaps& frames, const LevelShape& level, const MapShape& shape,
                   const std::array<int32_t, 3>& thresholds, Scratch& scratch);
Status makeGradientMaps(const FrameMaps& frames, const LevelShape& level, const MapShape& shape);

/// Where the thresholds come from: `state` of KME_ComputeBitmaps3Interleave.
enum ThresholdState { kFromLevel = 0, kFromFrames = 1, kKept = 2 };

/// Bitmaps with the context's thresholds, which the first level of a search sets.
Status makeBalancedBitmaps(KmeExpContext& context, const FrameMaps& frames, const LevelShape& level,
                           const MapShape& shape, int32_t& state, Scratch& scratch);
/// The same for blocks: from their own samples the first time, whichever set keeps them.
Status makeBlockBitmaps(KmeExpContext& context, const FrameMaps& frames, const LevelShape& level,
                        const MapShape& shape, int32_t& state, int set, Scratch& scratch);

}  // namespace tov
