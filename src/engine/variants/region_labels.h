// Cuts an image into areas of one brightness: for whoever wants to fit a plane or a colour to each. No stage
// calls it.
#pragma once

#include "base/status.h"
#include "engine/postproc/disparity.h"
#include "tovalin/parallel.h"

namespace tov {

/// Smooths `values` by the mean over each pixel's support region. Direct neighbours whose means differ by
/// less than 3 then belong to one area; `labels` receives its number, from 1 on in reading order, and `count`
/// the last one. All planes have one size.
Status crossRegionLabels(QcvParallelPool* pool, Plane<const uint8_t> values, const CrossArms& arms,
                         Plane<uint32_t> labels, uint32_t& count);

}  // namespace tov
