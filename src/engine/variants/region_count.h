// Earlier forms of the region analysis, see engine/subject/region_analysis.h: whether the surroundings of the
// only face, or the picture's middle, have 6 to 10 thin near parts. No stage calls them.
#pragma once

#include "engine/context/context.h"

namespace tov {

/// Counts what connects to the face. False with several faces.
Status regionCountFlagSimple(QcvParallelPool* pool, Plane<const uint8_t> map, Faces faces, bool& flag);

/// The same with every pixel that has the label 128 in `mask` taken for far.
Status regionCountFlagMasked(QcvParallelPool* pool, Plane<const uint8_t> map, Plane<const uint8_t> mask,
                             Faces faces, bool& flag);

}  // namespace tov
