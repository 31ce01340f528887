// Turns what a method has found at its working size into maps of the frame's size.
#pragma once

#include "engine/stereo/index_tables.h"
#include "engine/stereo/matcher.h"

namespace tov {

/// At the working size.
struct FoundMaps {
    Plane<const int16_t> disparity, second;
    Plane<const uint16_t> confidence;
    Plane<const uint8_t> texture;
    int minD;  ///< disparities up to this one count as none
};

/// Creates the maps of `result` at the frame's size; its range is given. Pixels outside the frame's region
/// are 0.
Status writeMatchOutputs(QcvParallelPool* pool, const FoundMaps& found, const IndexTables& tables,
                         const Region& frame, MatchingStageOutput& result);

/// By region: the whole frame, or spans.
inline constexpr auto& writeMatchOutputsFull = writeMatchOutputs;
inline constexpr auto& writeMatchOutputsSpans = writeMatchOutputs;

}  // namespace tov
