// Mends fingers, twigs and other thin near things that smoothing has partly taken into the background.
#pragma once

#include "engine/subject/region_analysis.h"

namespace tov {

/// Looks for tapering parts of near things, along the scene's top if either flag says that there are thin
/// parts and, unless a body was found, around the only face or the middle. The edges of such a part, carried
/// on beyond it, enclose a wedge; what is missing of the part in there takes its level. `labels` is what
/// subjectMaskWithSegmentation found, or empty.
Status subjectMaskDbf(QcvParallelPool* pool, const SubjectScene& scene, const RegionFlags& thinParts,
                      Plane<const uint8_t> labels, Plane<uint8_t> map);

}  // namespace tov
