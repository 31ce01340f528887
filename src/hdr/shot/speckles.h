#pragma once

#include "hdr/shot/context.h"

namespace tov {

/// In bright and colourful areas single pixels that stand out would each get a block of their own: there the
/// frame's fusion grid becomes smooth.
Status smoothSpeckles(QcvParallelPool* pool, const ShotByRole& shot, HdrRole role, Plane<int16_t> grid);

}  // namespace tov
