// Builds rectification maps from the camera pair's parameters.
#pragma once

#include "engine/context/context.h"

namespace tov {

/// For pictures that stand upright or lie on a side. OutOfRange: maps larger than any lens could ask for. The
/// maps are ready only when all stand.
Status genRectifyMaps(QcvParallelPool* pool, const MapsInput& input, RectifyMaps& maps);
/// The same with a canvas for the second camera that holds all it sees beyond the main one.
Status genRectifyMapsLargeFov(QcvParallelPool* pool, const MapsInput& input, RectifyMaps& maps);

/// For pictures at any angle: both cameras turn, their maps hold the whole turned picture and have masks.
/// Also finds the quarter turn that the rectified frame is nearest to; outOfRange when none is near, and when
/// it contradicts the baseline.
Status genRectifyMapsDiagonal(QcvParallelPool* pool, const MapsInput& input, RectifyMaps& maps);

}  // namespace tov
