// Fills strips that the other camera can't see, but only on the background's own surface: for scenes in which
// things stand in such a strip. No stage calls it.
#pragma once

#include "base/status.h"
#include "engine/postproc/disparity.h"
#include "tovalin/parallel.h"

namespace tov {

/// fillInvalidRunsMT of a whole frame, for those pixels that belong to one area of the picture with the pixel
/// whose disparity they get (crossRegionLabels). Single pixels that stand out of it are filled as well. All
/// planes have one size. Without memory nothing is written.
Status fillRefineDriver(QcvParallelPool* pool, DisparityMap16 disparity, Plane<uint16_t> mark,
                        Plane<const uint8_t> picture, const CrossArms& arms, int minDisp, uint16_t markValue,
                        float factor);

}  // namespace tov
